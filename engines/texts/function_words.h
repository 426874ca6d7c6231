// Function words (stop words) of the languages without a dictionary of meanings, in the order of Language.
// They are separated by blanks.
#pragma once

#include <string_view>

namespace zolt {

// FunctionWordsOf uses the number of the language as the index, so the first entry has to stay to
// keep German at 1. Within a language the literals are joined: each line but the last needs a
// blank at its end, and the comma comes after the last line. A missing comma would merge two
// languages, which the static_assert in FunctionWordsOf detects by the count; it can't detect a
// wrong order. Elided forms keep their apostrophe, such as "l'", because SpelledWords::SecondWord
// splits after it. Words listed twice, such as "lo" in Italian, do no harm, since SpelledWords
// puts them into a set.
inline constexpr std::string_view kOtherFunctionWords[] = {
    "",  // English function words are in english_words.h, with their roles
    // German
    "der die das den dem des ein eine einen einem einer eines kein keine keinen keinem keiner und oder aber "
    "denn doch sondern weil dass daß wenn als wie ob obwohl während damit bevor nachdem ich du er sie es wir "
    "ihr mich dich ihn uns euch mir dir ihm ihnen sich man mein meine meinen meinem meiner dein deine sein "
    "seine seinen seinem seiner ihre ihren ihrem ihrer unser unsere euer eure dieser diese dieses diesen "
    "diesem jeder jede jedes jeden jedem jener jene alle allem allen alles viele viel wenig einige mehr sehr "
    "so nur auch noch schon immer wieder dann da dort hier nun jetzt mal ja nein nicht nichts etwas bin bist "
    "ist sind seid war waren wäre gewesen haben habe hast hat habt hatte hatten hätte werden werde wird "
    "wurde wurden würde worden kann können konnte könnte muss müssen musste soll sollen sollte will wollen "
    "wollte darf dürfen mag möchte in im an am auf aus bei beim mit nach von vom vor zu zum zur über unter "
    "um durch für gegen ohne bis seit zwischen hinter neben ab was wer wen wem wo wann warum welche welcher "
    "welches",
    // Dutch
    "de het een en of maar want dus omdat dat als toen terwijl hoewel zodat voordat nadat ik jij je u hij "
    "zij ze wij we jullie mij me jou hem haar hen hun ons zich mijn jouw uw zijn onze deze dit die daar hier "
    "er niet geen wel ook nog al alleen maar zo heel erg veel weinig meer minder meest alle alles iets niets "
    "iemand niemand elke elk ieder iedere ben bent is was waren geweest heb hebt heeft hebben had hadden "
    "gehad word wordt worden werd werden geworden kan kunt kunnen kon konden moet moeten moest zal zullen "
    "zou zouden wil willen wilde mag mogen mocht in op aan bij met van voor naar uit over onder door tegen "
    "tot om te tussen zonder sinds na achter naast tijdens wat wie waar wanneer waarom hoe welke welk dan nu "
    "weer altijd nooit ja nee",
    // Finnish
    "ja tai vai mutta että jos kun koska vaikka kuin sekä joten siis eli minä sinä hän me te he minun sinun "
    "hänen meidän teidän heidän minua sinua häntä meitä teitä heitä minulla sinulla hänellä meillä teillä "
    "heillä se ne tämä tuo nämä nuo sen niiden tämän tuon sitä niitä tätä siinä siitä siihen tässä tästä "
    "joka jotka jonka jota jossa josta johon mikä mitä mitkä missä mistä mihin kuka ketä on ovat oli olivat "
    "olla olen olet olemme olette olin olisi ollut olleet ole ei en et emme ette eivät älä myös vain vielä "
    "jo nyt sitten niin näin hyvin kovin aina usein ehkä tässä täällä siellä tuolla kanssa ilman ennen "
    "jälkeen yli alle alla päällä välillä mukaan vastaan voi voin voit voivat voisi pitää pitäisi kaikki "
    "kaikkia jokin joku joitakin muu muut muita itse paljon vähän enemmän noin kuten miksi miten milloin",
    // French
    "le la les l' un une des du de d' et ou mais donc or ni car que qu' qui quoi dont où si comme quand "
    "lorsque puisque parce je j' tu il elle on nous vous ils elles me m' te t' se s' lui leur y en moi toi "
    "soi eux mon ma mes ton ta tes son sa ses notre nos votre vos leurs ce c' cet cette ces cela ça ceci "
    "celui celle ceux celles ne n' pas plus moins jamais rien aucun aucune tout toute tous toutes très trop "
    "peu beaucoup aussi bien encore déjà toujours alors puis ici là même autre autres être suis es est "
    "sommes êtes sont était étaient étais été sera serait soit avoir ai as a avons avez ont avait avaient "
    "avais eu aura aurait fait faire peut peux peuvent pouvoir doit doivent à au aux dans par pour sur sous "
    "avec sans vers chez entre depuis pendant avant après contre jusque jusqu' lors oui non",
    // Italian
    "il lo la l' i gli le un uno una un' di del dello della dell' dei degli delle a al allo alla all' ai "
    "agli alle da dal dallo dalla dall' dai dagli dalle in nel nello nella nell' nei negli nelle su sul "
    "sullo sulla sull' sui sugli sulle con per tra fra e ed o ma se che chi cui quale quali quando come dove "
    "perché mentre anche però quindi io tu lui lei noi voi loro mi ti si ci vi ne lo me te mio mia miei mie "
    "tuo tua suo sua suoi sue nostro nostra vostro vostra questo questa questi queste quello quella quelli "
    "quelle quell' ciò non più meno molto poco tanto troppo tutto tutta tutti tutte ogni altro altra altri "
    "sono sei è siamo siete era erano ero essere stato stata stati sia sarà sarebbe ho hai ha abbiamo avete "
    "hanno aveva avevano avevo avere avuto può posso possono deve devo devono già ancora sempre mai solo "
    "così poi ora qui lì c' d' s'",
    // Portuguese
    "o a os as um uma uns umas de do da dos das em no na nos nas num numa por pelo pela pelos pelas para com "
    "sem sobre sob entre até desde após contra ao à aos às e ou mas que se porque como quando onde quem qual "
    "quais cujo enquanto embora pois eu tu ele ela nós vós eles elas você vocês me te lhe lhes nos vos mim "
    "ti si meu minha meus minhas teu tua seu sua seus suas nosso nossa este esta estes estas esse essa esses "
    "essas aquele aquela isto isso aquilo não mais menos muito muita muitos muitas pouco tudo todo toda "
    "todos todas cada outro outra outros outras algum alguma nada nenhum nenhuma também só já ainda sempre "
    "nunca então aqui ali lá ser é são foi foram era eram sou somos sido seja será seria estar está estão "
    "estava estavam estou ter tem têm tinha tinham tenho teve há havia pode podem deve devem",
    // Spanish
    "el la los las lo un una unos unas de del al a en por para con sin sobre entre hasta desde hacia según "
    "contra durante tras y e o u ni pero sino que si porque como cuando donde quien quienes cual cuales cuyo "
    "aunque mientras pues yo tú él ella ello nosotros vosotros ellos ellas usted ustedes me te se le les nos "
    "os mí ti sí mi mis tu tus su sus nuestro nuestra nuestros nuestras vuestro este esta estos estas esto "
    "ese esa esos esas eso aquel aquella aquello no más menos muy mucho mucha muchos muchas poco todo toda "
    "todos todas cada otro otra otros otras algún alguno alguna algunos algo nada ningún ninguno también "
    "tampoco solo sólo ya aún todavía siempre nunca entonces así aquí allí ahí ser es son soy eres somos fue "
    "fueron era eran sido sea será sería estar está están estaba estaban estoy haber he ha han había habían "
    "hay tener tiene tienen tengo puede pueden debe deben qué cómo cuándo dónde quién cuál",
    // Chinese
    "的 了 在 是 我 你 您 他 她 它 我们 你们 他们 她们 它们 咱们 自己 这 那 这个 那个 这些 那些 这里 那里 "
    "这样 那样 这么 那么 什么 怎么 怎样 为什么 谁 哪 哪里 哪个 几 多少 和 与 及 或 或者 但 但是 可是 不过 而 "
    "而且 并 并且 因为 所以 因此 如果 虽然 然而 就 都 也 还 还是 又 再 才 只 只是 很 太 更 最 非常 比较 不 "
    "没 没有 别 有 会 能 能够 可以 要 应该 必须 想 把 被 让 给 对 对于 从 到 向 往 由 于 以 以及 为 为了 用 "
    "比 跟 同 关于 着 过 地 得 之 其 此 吗 呢 吧 啊 呀 嘛 个 些 一个 一些 一 已经 正在 曾经 时候 时 后 前 上 "
    "下 里 中 等",
    // Japanese
    "の に は を た が で て と し れ さ ある いる も する から な こと として い や れる など なっ ない "
    "この ため その あっ よう また もの という あり まで られ なる へ か だ これ によって により おり より "
    "による ず なり られる において ば なかっ なく しかし について せ だっ その後 できる それ う ので なお "
    "のみ でき き つ における および いう さらに でも ら たり その他 に関する たち ます ん なら に対して "
    "特に せる 及び これら とき では にて ほか ながら うち そして とともに ただし かつて それぞれ または お "
    "ほど ものの に対する ほとんど と共に といった です とも ところ ここ あの どの それら あれ どれ 私 "
    "あなた 彼 彼女 僕 ました ません でした ましょ ください とても",
    // Korean
    "이 그 저 것 수 등 들 및 에 에서 의 가 은 는 을 를 와 과 도 로 으로 만 까지 부터 에게 한테 께 보다 처럼 "
    "하고 이나 나 너 우리 저희 너희 당신 그녀 그들 이것 그것 저것 여기 거기 저기 누구 무엇 뭐 어디 언제 왜 "
    "어떻게 어떤 어느 그리고 그러나 하지만 그런데 그래서 그러면 또 또는 또한 즉 때문 때문에 만약 비록 있다 "
    "있는 있습니다 없다 없는 없습니다 이다 입니다 아니다 하다 한다 하는 합니다 했다 했습니다 되다 된다 되는 "
    "됩니다 같은 같이 더 가장 매우 아주 너무 정말 잘 못 안 다 모두 모든 많이 조금 좀 이런 그런 저런 이렇게 "
    "그렇게 다시 이미 아직 지금 항상 자주 대한 대해 위해 통해 따라 경우 때 중 후 전",
    // Russian
    "и в во не что он на я с со как а то все всё она так его но да ты к ко у же вы за бы по только её ее мне "
    "было вот от меня ещё еще нет о об из изо ему теперь когда даже ну ли если уже или ни быть был была были "
    "есть будет будут буду него до вас вам нас нам их им них ней ним нём тебя тебе себя себе мой моя моё мои "
    "твой ваш ваша наш наша наши свой своя свои своей своего чем чего кто кого где куда откуда почему зачем "
    "там тут здесь тогда потому этот эта это эти этого этой этом этих тот та те того той тем тех такой такая "
    "такие какой какая какие который которая которое которые которого которой мы они под над перед при через "
    "после без для про между чтобы хотя может можно надо нужно нельзя очень более менее много мало всего "
    "всех весь вся один одна одно сам сама сами тоже также лишь всегда никогда опять",
    // Turkish
    "ve veya ya da de ki ile ama fakat ancak çünkü eğer için gibi kadar göre daha en çok az pek hem ise mi "
    "mı mu mü ne neden nasıl niçin nerede nereye kim kimin hangi kaç ben sen o biz siz onlar beni seni onu "
    "bizi sizi onları bana sana ona bize size onlara benim senin onun bizim sizin onların bende sende onda "
    "bu şu bunu şunu buna bunun bunlar şunlar böyle şöyle öyle burada orada şurada bir birkaç bazı her hiç "
    "hep bütün tüm hepsi kendi kendisi şey var yok değil idi imiş olan olarak olduğu oldu olur olmak olsa "
    "olsun oluyor ediyor eden etti etmek etmiş sonra önce şimdi zaten artık hala hâlâ yine sadece yalnız "
    "bile rağmen dolayı üzere karşı doğru beri üzerinde altında içinde arasında evet hayır",
    // Danish
    "og eller men at som der den det de en et jeg du han hun vi i dem mig dig ham hende os jer sig min mit "
    "mine din dit dine sin sit sine hans hendes vores jeres deres denne dette disse her da når hvis fordi "
    "selvom mens så om ikke ingen intet noget nogen nogle alle alt al hver hvert meget mere mest lidt få "
    "mange også kun bare endnu allerede altid aldrig igen nu er var være været bliver blev blive blevet har "
    "havde have haft kan kunne skal skulle vil ville må måtte bør på til af fra med for ved over under efter "
    "før mod mellem uden gennem hos siden ud op ned ind hvad hvem hvor hvornår hvorfor hvordan hvilken "
    "hvilket hvilke man selv end ja nej jo",
};

}  // namespace zolt
