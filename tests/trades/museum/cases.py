"""What people of a museum type in a hurry to delete and update rows, and what they mean by it.

The meaning was written before anything was run. None: it doesn't matter whether the row is affected.
"""
import datetime
import math
import re

nan = math.nan


def num(text):
    """The number at the beginning of a text, as a fraction for percentages; nan if there is none."""
    found = re.match(r'-?[\d.,]+', text)
    if not found:
        return nan
    digits = found[0]
    if ',' in digits:
        digits = digits.replace('.', '').replace(',', '.')
    return round(float(digits) / 100, 6) if text.endswith('%') else float(digits)


def when(text):
    found = re.match(r'(\d\d)[./](\d\d)[./](\d{4})$', text)
    if found:
        text = '-'.join(reversed(found.groups()))
    return datetime.datetime.fromisoformat(text) if text else None


def day(text):
    """Days as a number, with the time as a fraction; nan if missing."""
    time = when(text)
    return (time - datetime.datetime(1960, 1, 1)).total_seconds() / 86400 if time else nan


def year(text):
    return when(text).year if text else nan


def month(text):
    return when(text).month if text else nan


def weekday(text):
    """1 for Sunday to 7 for Saturday."""
    return when(text).isoweekday() % 7 + 1 if text else nan


def clock(text):
    """Minutes of a time such as 9:30."""
    hours, _, minutes = text.partition(':')
    return int(hours) * 60 + int(minutes) if text else nan


def low(text):
    return text.lower()


def maybe(text, condition):
    """The condition, except that rows without this value don't matter."""
    return condition if text else None


def every(*conditions):
    return False if any(c is not None and not c for c in conditions) else None if None in conditions else True


def either(*conditions):
    return True if any(conditions) else None if None in conditions else False


def nearest(x, unit=1):
    return x if math.isnan(x) else round(math.floor(x / unit + 0.5 + 1e-9) * unit, 6)


def later(text, days):
    """The ISO date some days later."""
    return (when(text) + datetime.timedelta(days)).date().isoformat() if text else nan


deletions = [
    # Exhibits
    ('exhibits', "kind = 'Coin' and 'insured value'n < 1000", lambda r: r['kind'] == 'Coin' and num(r['insured value']) < 1000, 'correct'),
    ('exhibits', "room = '07'", lambda r: r['room'] == '07', 'correct'),
    ('exhibits', "missing(acquired)", lambda r: not r['acquired'], 'correct'),
    ('exhibits', "lower(condition) = 'poor' and 'on display'n = 'no'", lambda r: low(r['condition']) == 'poor' and r['on display'] == 'no', 'correct'),
    ('exhibits', "acquired >= '2020-01-01'", lambda r: day(r['acquired']) >= day('2020-01-01'), 'correct'),
    ('exhibits', "'1970-01-01' <= acquired < '1980-01-01'", lambda r: 1970 <= year(r['acquired']) < 1980, 'correct'),
    ('exhibits', "title in ('Lion' 'Torso' 'Sampler')", lambda r: r['title'] in ('Lion', 'Torso', 'Sampler'), 'correct'),
    ('exhibits', "'insured value'n > 250000", lambda r: num(r['insured value']) > 250000, 'correct'),
    ('exhibits', "artist = 'unknown' and kind = 'Print'", lambda r: r['artist'] == 'unknown' and r['kind'] == 'Print', 'correct'),
    ('exhibits', "substr('inventory no'n, 4, 4) = '1987'", lambda r: r['inventory no'][3:7] == '1987', 'correct'),
    ('exhibits', "index(title, 'Mill') > 0", lambda r: 'Mill' in r['title'], 'correct'),
    ('exhibits', "made > 1900 and kind = 'Photograph'", lambda r: num(r['made']) > 1900 and r['kind'] == 'Photograph', 'correct'),
    ('exhibits', "humidity = 0.6", lambda r: r['humidity'] == '60%', 'correct'),
    ('exhibits', "humidity >= 0.55 and kind in ('Textile' 'Print')", lambda r: num(r['humidity']) >= .55 and r['kind'] in ('Textile', 'Print'), 'correct'),
    ('exhibits', "missing(weight) and missing(height)", lambda r: math.isnan(num(r['weight'])) and not r['height'], 'correct'),
    ('exhibits', "weight > 60 and 'on display'n = 'no'", lambda r: num(r['weight']) > 60 and r['on display'] == 'no', 'correct'),
    ('exhibits', "not missing(made) and made < 1550", lambda r: num(r['made']) < 1550, 'correct'),
    ('exhibits', "1600 <= made <= 1699", lambda r: 1600 <= num(r['made']) <= 1699, 'correct'),
    ('exhibits', "year('last check'n) = 2019", lambda r: year(r['last check']) == 2019, 'correct'),
    ('exhibits', "substr(height, 1, index(height, ' ') - 1) + 0 > 200", lambda r: num(r['height']) > 200, 'correct'),
    ('exhibits', "condition = 'in restoration'", lambda r: r['condition'] == 'in restoration', 'correct'),
    ('exhibits', "rid in (12 40 41 97)", lambda r: int(r['rid']) in (12, 40, 41, 97), 'correct'),
    ('exhibits', "rid > 150", lambda r: int(r['rid']) > 150, 'correct'),
    ('exhibits', "kind = 'Furniture' and (room = '03' or missing(room))", lambda r: r['kind'] == 'Furniture' and r['room'] in ('03', ''), 'correct'),
    ('exhibits', "'inventory no'n in ('GM-2014/138' 'GM-1980/161')", lambda r: r['inventory no'] in ('GM-2014/138', 'GM-1980/161'), 'correct'),
    ('exhibits', "kind not in ('Painting' 'Sculpture' 'Coin' 'Photograph' 'Print')", lambda r: r['kind'] in ('Textile', 'Furniture'), 'slip'),
    ('exhibits', "not (kind in ('Painting' 'Sculpture' 'Photograph'))", lambda r: r['kind'] not in ('Painting', 'Sculpture', 'Photograph'), 'correct'),
    ('exhibits', "year(acquired) - made < 30 and not missing(made) and not missing(acquired)", lambda r: year(r['acquired']) - num(r['made']) < 30, 'correct'),
    ('exhibits', "artist in ('Clara Voss' 'Emil Sander') and 'insured value'n <= 5000", lambda r: r['artist'] in ('Clara Voss', 'Emil Sander') and num(r['insured value']) <= 5000, 'correct'),
    ('exhibits', "'last check'n > '2024-06-30'", lambda r: day(r['last check']) > day('2024-06-30'), 'correct'),
    ('exhibits', "upper(substr(condition, 1, 1)) = 'F'", lambda r: r['condition'] == 'fair', 'correct'),
    ('exhibits', "'on display'n = 'yes' and missing('last check'n)", lambda r: r['on display'] == 'yes' and not r['last check'], 'correct'),
    ('exhibits', "length(title) > 20", lambda r: len(r['title']) > 20, 'correct'),
    ('exhibits', "month(acquired) = 12 and year(acquired) < 2000", lambda r: month(r['acquired']) == 12 and year(r['acquired']) < 2000, 'correct'),
    ('exhibits', "room in ('01' '02' '03') and lower(condition) <> 'good'", lambda r: r['room'] in ('01', '02', '03') and low(r['condition']) != 'good', 'correct'),
    ('exhibits', "kind <> 'Painting' and 'insured value'n > 100000", lambda r: r['kind'] != 'Painting' and num(r['insured value']) > 100000, 'correct'),
    ('exhibits', ". < weight < 0.5", lambda r: num(r['weight']) < .5, 'correct'),
    ('exhibits', "index(artist, 'Workshop') = 1", lambda r: r['artist'].startswith('Workshop'), 'correct'),
    ('exhibits', "artist <> 'unknown' and kind = 'Coin'", lambda r: every(r['kind'] == 'Coin', maybe(r['artist'], r['artist'] != 'unknown')), 'slip'),
    ('exhibits', "Kind = 'Textile' AND Humidity = 0.45", lambda r: r['kind'] == 'Textile' and r['humidity'] == '45%', 'correct'),
    ('exhibits', "'insured value'n / weight > 50000 and kind = 'Coin'", lambda r: r['kind'] == 'Coin' and num(r['weight']) > 0 and num(r['insured value']) / num(r['weight']) > 50000, 'correct'),
    ('exhibits', "made < 1600", lambda r: num(r['made']) < 1600, 'slip'),
    ('exhibits', "weight < 1 and kind <> 'Coin'", lambda r: num(r['weight']) < 1 and r['kind'] != 'Coin', 'slip'),
    ('exhibits', "acquired < '1960-01-01'", lambda r: day(r['acquired']) < day('1960-01-01'), 'slip'),
    ('exhibits', "condition = 'poor'", lambda r: low(r['condition']) == 'poor', 'slip'),
    ('exhibits', "condition <> 'good' and 'on display'n = 'yes'", lambda r: low(r['condition']) != 'good' and r['on display'] == 'yes', 'slip'),
    ('exhibits', "room = '7'", lambda r: r['room'] == '07', 'slip'),
    ('exhibits', "room = 5", lambda r: r['room'] == '05', 'slip'),
    ('exhibits', "room < '4'", lambda r: num(r['room']) < 4, 'slip'),
    ('exhibits', "room in ('8' '9' '10')", lambda r: r['room'] in ('08', '09', '10'), 'slip'),
    ('exhibits', "'on display' = 'no'", lambda r: r['on display'] == 'no', 'slip'),
    ('exhibits', "'on display'n = 'No' and kind = 'Print'", lambda r: r['on display'] == 'no' and r['kind'] == 'Print', 'slip'),
    ('exhibits', "on_display = 'no' and condition = 'fair'", lambda r: r['on display'] == 'no' and r['condition'] == 'fair', 'slip'),
    ('exhibits', "'on display'n = 0", lambda r: r['on display'] == 'no', 'slip'),
    ('exhibits', "kind = 'photograph'", lambda r: r['kind'] == 'Photograph', 'slip'),
    ('exhibits', "kind <> 'Paintings'", lambda r: r['kind'] != 'Painting', 'slip'),
    ('exhibits', "kind = 'Coin' and kind = 'Textile'", lambda r: r['kind'] in ('Coin', 'Textile'), 'slip'),
    ('exhibits', "kind <> 'Painting' or kind <> 'Sculpture'", lambda r: r['kind'] not in ('Painting', 'Sculpture'), 'slip'),
    ('exhibits', "kind = 'Coin' or 'Print'", lambda r: r['kind'] in ('Coin', 'Print'), 'slip'),
    ('exhibits', "humidity > 50", lambda r: num(r['humidity']) > .5, 'slip'),
    ('exhibits', "humidity < 50% and kind = 'Painting'", lambda r: num(r['humidity']) < .5 and r['kind'] == 'Painting', 'slip'),
    ('exhibits', "humidity <= 0.45", lambda r: num(r['humidity']) <= .45, 'slip'),
    ('exhibits', "height > 150", lambda r: num(r['height']) > 150, 'slip'),
    ('exhibits', "height < '30 cm'", lambda r: num(r['height']) < 30, 'slip'),
    ('exhibits', "title like '%Mill%'", lambda r: 'Mill' in r['title'], 'slip'),
    ('exhibits', "artist is null", lambda r: not r['artist'], 'slip'),
    ('exhibits', "weight = 'n/a'", lambda r: maybe(r['weight'], r['weight'] == 'n/a'), 'slip'),
    ('exhibits', "'insured value'n > 100,000", lambda r: num(r['insured value']) > 100000, 'slip'),
    ('exhibits', "'insured value'n < 1.000 and 'on display'n = 'no'", lambda r: num(r['insured value']) < 1000 and r['on display'] == 'no', 'slip'),
    ('exhibits', "upper(kind) = 'Coin'", lambda r: r['kind'] == 'Coin', 'slip'),
    ('exhibits', "acquired = 1987", lambda r: year(r['acquired']) == 1987, 'slip'),
    ('exhibits', "acquired > '01.01.2015'", lambda r: day(r['acquired']) > day('2015-01-01'), 'slip'),
    ('exhibits', "title in ('Oak Chest' 'Writing Desk' 'Rocking chair')", lambda r: r['title'] in ('Oak Chest', 'Writing Desk', 'Rocking Chair'), 'slip'),
    ('exhibits', "substr('inventory no'n, 3, 4) = '2014'", lambda r: r['inventory no'][3:7] == '2014', 'slip'),
    ('exhibits', "year('last check'n) < 2020", lambda r: maybe(r['last check'], year(r['last check']) < 2020), 'slip'),
    ('exhibits', "artist = 'Unknown'", lambda r: r['artist'] == 'unknown', 'slip'),
    ('exhibits', "artist = 'J Hendricks'", lambda r: r['artist'] == 'J. Hendricks', 'slip'),
    # Shop
    ('shop', "stock = 0 and discontinued = 'yes'", lambda r: r['stock'] == '0' and r['discontinued'] == 'yes', 'correct'),
    ('shop', "price < 5", lambda r: num(r['price']) < 5, 'correct'),
    ('shop', "category = 'Postcard' and price > 3.5", lambda r: r['category'] == 'Postcard' and num(r['price']) > 3.5, 'correct'),
    ('shop', "sku = '05366'", lambda r: r['sku'] == '05366', 'correct'),
    ('shop', "substr(sku, 1, 2) = '00'", lambda r: r['sku'].startswith('00'), 'correct'),
    ('shop', "supplier in ('Holzwurm' 'Kramer GmbH') and stock > 50", lambda r: r['supplier'] in ('Holzwurm', 'Kramer GmbH') and num(r['stock']) > 50, 'correct'),
    ('shop', "discount = 0.5", lambda r: r['discount'] == '50%', 'correct'),
    ('shop', "discount >= 0.2 and stock < 20", lambda r: num(r['discount']) >= .2 and num(r['stock']) < 20, 'correct'),
    ('shop', "vat = 0.07 and price > 40", lambda r: r['vat'] == '7%' and num(r['price']) > 40, 'correct'),
    ('shop', "price > 1000", lambda r: num(r['price']) > 1000, 'correct'),
    ('shop', "missing(cost)", lambda r: math.isnan(num(r['cost'])), 'correct'),
    ('shop', "missing('last sold'n) and stock = 0", lambda r: not r['last sold'] and r['stock'] == '0', 'correct'),
    ('shop', "'last sold'n >= '2024-10-01'", lambda r: day(r['last sold']) >= day('2024-10-01'), 'correct'),
    ('shop', "not missing('last sold'n) and 'last sold'n < '2022-07-01'", lambda r: day(r['last sold']) < day('2022-07-01'), 'correct'),
    ('shop', "year('last sold'n) = 2022 or discontinued = 'yes'", lambda r: year(r['last sold']) == 2022 or r['discontinued'] == 'yes', 'correct'),
    ('shop', "substr(shelf, 1, 1) = 'D'", lambda r: r['shelf'][0] == 'D', 'correct'),
    ('shop', "shelf in ('A1' 'A2' 'A3')", lambda r: r['shelf'] in ('A1', 'A2', 'A3'), 'correct'),
    ('shop', "stock < 'min stock'n", lambda r: num(r['stock']) < num(r['min stock']), 'correct'),
    ('shop', "not missing(cost) and price - cost < 2", lambda r: num(r['price']) - num(r['cost']) < 2, 'correct'),
    ('shop', "price / cost > 2.5", lambda r: num(r['price']) / num(r['cost']) > 2.5, 'correct'),
    ('shop', "stock * price > 2000", lambda r: num(r['stock']) * num(r['price']) > 2000, 'correct'),
    ('shop', "index(article, 'Harbour') > 0 and category <> 'Mug'", lambda r: 'Harbour' in r['article'] and r['category'] != 'Mug', 'correct'),
    ('shop', "article = 'Catalogue 2019' or article = 'Catalogue 2023'", lambda r: r['article'] in ('Catalogue 2019', 'Catalogue 2023'), 'correct'),
    ('shop', "category in ('Toy' 'Mug') and discontinued = 'yes'", lambda r: r['category'] in ('Toy', 'Mug') and r['discontinued'] == 'yes', 'correct'),
    ('shop', "missing(supplier) or supplier = 'Lumen Print'", lambda r: r['supplier'] in ('', 'Lumen Print'), 'correct'),
    ('shop', "10 <= price <= 15", lambda r: 10 <= num(r['price']) <= 15, 'correct'),
    ('shop', "'2023-01-01' <= 'last sold'n < '2023-04-01'", lambda r: year(r['last sold']) == 2023 and month(r['last sold']) <= 3, 'correct'),
    ('shop', "supplier <> 'Papier & Co' and category = 'Poster'", lambda r: every(r['category'] == 'Poster', maybe(r['supplier'], r['supplier'] != 'Papier & Co')), 'slip'),
    ('shop', "not (category = 'Book' or category = 'Postcard') and stock > 80", lambda r: r['category'] not in ('Book', 'Postcard') and num(r['stock']) > 80, 'correct'),
    ('shop', "round(price, 0.01) = 12.95", lambda r: num(r['price']) == 12.95, 'correct'),
    ('shop', "max(stock, 'min stock'n) < 10", lambda r: num(r['stock']) < 10 and not num(r['min stock']) >= 10, 'correct'),
    ('shop', "lower(article) = 'memory game'", lambda r: r['article'] == 'Memory Game', 'correct'),
    ('shop', "rid = 17 or rid = 18", lambda r: r['rid'] in ('17', '18'), 'correct'),
    ('shop', "discontinued = 'yes' and (stock < 5 or price < 3)", lambda r: r['discontinued'] == 'yes' and (num(r['stock']) < 5 or num(r['price']) < 3), 'correct'),
    ('shop', "'last sold'n < '2022-12-31' and not missing('last sold'n) and category = 'Toy'", lambda r: r['category'] == 'Toy' and day(r['last sold']) < day('2022-12-31'), 'correct'),
    ('shop', "sku > '30000'", lambda r: r['sku'] > '30000', 'correct'),
    ('shop', "price * (1 - discount) < 5 and not missing(discount)", lambda r: num(r['price']) * (1 - num(r['discount'])) < 5, 'correct'),
    ('shop', 'supplier = "Atelier Reuter" and price > 100', lambda r: r['supplier'] == 'Atelier Reuter' and num(r['price']) > 100, 'correct'),
    ('shop', "mod(price, 1) = 0 and category = 'Jewellery'", lambda r: r['category'] == 'Jewellery' and num(r['price']) % 1 == 0, 'correct'),
    ('shop', "stock >= 100", lambda r: num(r['stock']) >= 100, 'correct'),
    ('shop', "cost < 1", lambda r: num(r['cost']) < 1, 'slip'),
    ('shop', "price - cost < 3", lambda r: num(r['price']) - num(r['cost']) < 3, 'slip'),
    ('shop', "stock > 'min stock'n * 10", lambda r: num(r['stock']) > num(r['min stock']) * 10, 'slip'),
    ('shop', "price < 2,50", lambda r: num(r['price']) < 2.5, 'slip'),
    ('shop', "price > 1.000", lambda r: num(r['price']) > 1000, 'slip'),
    ('shop', "price >= '12,95' and category = 'Mug'", lambda r: num(r['price']) >= 12.95 and r['category'] == 'Mug', 'slip'),
    ('shop', "price = 1.071,00", lambda r: num(r['price']) == 1071, 'slip'),
    ('shop', "discount = 10", lambda r: r['discount'] == '10%', 'slip'),
    ('shop', "discount = '20%'", lambda r: r['discount'] == '20%', 'slip'),
    ('shop', "discount < 0.2", lambda r: maybe(r['discount'], num(r['discount']) < .2), 'slip'),
    ('shop', "discount >= 20 and discontinued = 'yes'", lambda r: num(r['discount']) >= .2 and r['discontinued'] == 'yes', 'slip'),
    ('shop', "vat <> 19", lambda r: r['vat'] != '19%', 'slip'),
    ('shop', "sku = 5366", lambda r: r['sku'] == '05366', 'slip'),
    ('shop', "sku in ('2756' '5366' '15038')", lambda r: r['sku'] in ('02756', '05366', '15038'), 'slip'),
    ('shop', "sku < '1000'", lambda r: num(r['sku']) < 1000, 'slip'),
    ('shop', "'last sold'n < '2023-01-01'", lambda r: maybe(r['last sold'], year(r['last sold']) < 2023), 'slip'),
    ('shop', "'last sold'n < '31.12.2022' and stock > 0", lambda r: every(num(r['stock']) > 0, maybe(r['last sold'], day(r['last sold']) < day('2022-12-31'))), 'slip'),
    ('shop', "last sold < '2022-06-01'", lambda r: maybe(r['last sold'], day(r['last sold']) < day('2022-06-01')), 'slip'),
    ('shop', "'last sold'n = ''", lambda r: not r['last sold'], 'slip'),
    ('shop', "discontinued = 'Yes'", lambda r: r['discontinued'] == 'yes', 'slip'),
    ('shop', "discontinued", lambda r: r['discontinued'] == 'yes', 'slip'),
    ('shop', "discontinued = true and stock = 0", lambda r: r['discontinued'] == 'yes' and r['stock'] == '0', 'slip'),
    ('shop', "discontinued <> 'n'", lambda r: r['discontinued'] == 'yes', 'slip'),
    ('shop', "category = 'Jewelry'", lambda r: r['category'] == 'Jewellery', 'slip'),
    ('shop', "category <> 'Book' and category <> 'Postcrad' and category <> 'Poster'", lambda r: r['category'] not in ('Book', 'Postcard', 'Poster'), 'slip'),
    ('shop', "category == 'Mug' & stock < 10", lambda r: r['category'] == 'Mug' and num(r['stock']) < 10, 'slip'),
    ('shop', "category = 'Toy' or category = 'Mug' and stock = 0", lambda r: r['category'] in ('Toy', 'Mug') and r['stock'] == '0', 'slip'),
    ('shop', "substr(shelf, 0, 1) = 'B'", lambda r: r['shelf'][0] == 'B', 'slip'),
    ('shop', "shelf >= 'C1' and shelf <= 'C9'", lambda r: r['shelf'][0] == 'C' and 1 <= int(r['shelf'][1:]) <= 9, 'slip'),
    ('shop', "supplier = Holzwurm", lambda r: r['supplier'] == 'Holzwurm', 'slip'),
    ('shop', "supplier = 'Kramer'", lambda r: r['supplier'] == 'Kramer GmbH', 'slip'),
    ('shop', "article = 'Poster*'", lambda r: r['article'].startswith('Poster'), 'slip'),
    ('shop', "lower(article) = 'Mug Lion'", lambda r: r['article'] == 'Mug Lion', 'slip'),
    # Tours
    ('tours', "lower(status) = 'cancelled'", lambda r: low(r['status']) == 'cancelled', 'correct'),
    ('tours', "status in ('Cancelled' 'cancelled' 'No-show') and paid = 'no'", lambda r: low(r['status']) in ('cancelled', 'no-show') and r['paid'] == 'no', 'correct'),
    ('tours', "date < '2023-10-01'", lambda r: day(r['date']) < day('2023-10-01'), 'correct'),
    ('tours', "year(date) = 2023 and language = 'FR'", lambda r: year(r['date']) == 2023 and r['language'] == 'FR', 'correct'),
    ('tours', "weekday(date) = 2", lambda r: weekday(r['date']) == 2, 'correct'),
    ('tours', "weekday(date) in (1 7) and group = 'School'", lambda r: weekday(r['date']) in (1, 7) and r['group'] == 'School', 'correct'),
    ('tours', "month(date) = 7 or month(date) = 8", lambda r: month(r['date']) in (7, 8), 'correct'),
    ('tours', "minutes = 120", lambda r: r['minutes'] == '120', 'correct'),
    ('tours', "minutes > 60 and group = 'Family'", lambda r: num(r['minutes']) > 60 and r['group'] == 'Family', 'correct'),
    ('tours', "start = '9:30'", lambda r: r['start'] == '9:30', 'correct'),
    ('tours', "substr(start, 1, 2) = '17'", lambda r: r['start'].startswith('17'), 'correct'),
    ('tours', "length(start) = 4", lambda r: clock(r['start']) < 600, 'correct'),
    ('tours', "substr(start, 1, index(start, ':') - 1) + 0 >= 16", lambda r: clock(r['start']) >= 16 * 60, 'correct'),
    ('tours', "guide = 'Ines Falk' and date >= '2024-11-01'", lambda r: r['guide'] == 'Ines Falk' and day(r['date']) >= day('2024-11-01'), 'correct'),
    ('tours', "missing(guide) and status = 'Booked'", lambda r: not r['guide'] and r['status'] == 'Booked', 'correct'),
    ('tours', "people > 25", lambda r: num(r['people']) > 25, 'correct'),
    ('tours', "not missing(people) and people < 5", lambda r: num(r['people']) < 5, 'correct'),
    ('tours', "missing(people) or missing(fee)", lambda r: not r['people'] or not r['fee'], 'correct'),
    ('tours', "fee / people > 15", lambda r: num(r['fee']) / num(r['people']) > 15, 'correct'),
    ('tours', "rating in (1 2)", lambda r: r['rating'] in ('1', '2'), 'correct'),
    ('tours', "1 <= rating <= 3 and guide = 'Paul Winter'", lambda r: num(r['rating']) <= 3 and r['guide'] == 'Paul Winter', 'correct'),
    ('tours', "missing(rating) and lower(status) = 'done'", lambda r: not r['rating'] and low(r['status']) == 'done', 'correct'),
    ('tours', "booked < '2023-09-01'", lambda r: day(r['booked']) < day('2023-09-01'), 'correct'),
    ('tours', "'2024-02-01' <= booked < '2024-03-01'", lambda r: r['booked'].startswith('2024-02'), 'correct'),
    ('tours', "booked >= '2024-06-01' and status = 'No-show'", lambda r: r['booked'] >= '2024-06-01' and r['status'] == 'No-show', 'correct'),
    ('tours', "(date - booked) / 86400 > 60", lambda r: day(r['date']) - day(r['booked']) > 60, 'correct'),
    ('tours', "postcode = '04109'", lambda r: r['postcode'] == '04109', 'correct'),
    ('tours', "substr(postcode, 1, 2) = '04' and group = 'Company'", lambda r: r['postcode'].startswith('04') and r['group'] == 'Company', 'correct'),
    ('tours', "postcode in ('10115' '53111' '80331')", lambda r: r['postcode'] in ('10115', '53111', '80331'), 'correct'),
    ('tours', "'tour no'n = '0212'", lambda r: r['tour no'] == '0212', 'correct'),
    ('tours', "'tour no'n <= '0060'", lambda r: r['tour no'] <= '0060', 'correct'),
    ('tours', "language <> 'DE' and language <> 'EN'", lambda r: r['language'] in ('FR', 'ES'), 'correct'),
    ('tours', "paid = 'no' and status = 'Booked' and date < '2024-05-01'", lambda r: r['paid'] == 'no' and r['status'] == 'Booked' and day(r['date']) < day('2024-05-01'), 'correct'),
    ('tours', "group in ('Adults' 'Seniors') and fee >= 150", lambda r: r['group'] in ('Adults', 'Seniors') and num(r['fee']) >= 150, 'correct'),
    ('tours', "day(date) = 1 and month(date) = 6", lambda r: r['date'][:5] == '01/06', 'correct'),
    ('tours', "date = '2024-06-01'", lambda r: r['date'] == '01/06/2024', 'correct'),
    ('tours', "date > '2024-12-01' - 14 and status = 'Booked'", lambda r: day(r['date']) > day('2024-11-17') and r['status'] == 'Booked', 'correct'),
    ('tours', "not (lower(status) in ('done' 'booked'))", lambda r: low(r['status']) not in ('done', 'booked'), 'correct'),
    ('tours', "guide <> 'Ruth Adler' and minutes = 45", lambda r: every(r['minutes'] == '45', maybe(r['guide'], r['guide'] != 'Ruth Adler')), 'slip'),
    ('tours', "index(guide, 'Anna') = 1 and language = 'ES'", lambda r: r['guide'].startswith('Anna') and r['language'] == 'ES', 'correct'),
    ('tours', "substr('actual time'n, 1, 2) = '2:'", lambda r: clock(r['actual time']) >= 120, 'correct'),
    ('tours', "fee > 200 or (people > 28 and paid = 'no')", lambda r: num(r['fee']) > 200 or (num(r['people']) > 28 and r['paid'] == 'no'), 'correct'),
    ('tours', "fee = 90 and minutes = 60", lambda r: num(r['fee']) == 90 and r['minutes'] == '60', 'correct'),
    ('tours', "status <> 'Done'", lambda r: low(r['status']) != 'done', 'slip'),
    ('tours', "status = 'Canceled'", lambda r: low(r['status']) == 'cancelled', 'slip'),
    ('tours', "status = 'Cancelled' and date < '2024-01-01'", lambda r: low(r['status']) == 'cancelled' and year(r['date']) < 2024, 'slip'),
    ('tours', "status in ('Cancelled', 'No show')", lambda r: low(r['status']) in ('cancelled', 'no-show'), 'slip'),
    ('tours', "status not in ('Done' 'Booked')", lambda r: low(r['status']) not in ('done', 'booked'), 'slip'),
    ('tours', "upper(status) <> 'Done' and paid = 'no'", lambda r: low(r['status']) != 'done' and r['paid'] == 'no', 'slip'),
    ('tours', "people < 10", lambda r: num(r['people']) < 10, 'slip'),
    ('tours', "people <= 5 and group = 'School'", lambda r: num(r['people']) <= 5 and r['group'] == 'School', 'slip'),
    ('tours', "rating < 3", lambda r: num(r['rating']) < 3, 'slip'),
    ('tours', "rating <= 2 and guide = 'Tomas Reyes'", lambda r: num(r['rating']) <= 2 and r['guide'] == 'Tomas Reyes', 'slip'),
    ('tours', "not (rating >= 4)", lambda r: maybe(r['rating'], num(r['rating']) < 4), 'slip'),
    ('tours', "fee / people < 3", lambda r: num(r['fee']) / num(r['people']) < 3, 'slip'),
    ('tours', "minutes > 1.5", lambda r: num(r['minutes']) > 90, 'slip'),
    ('tours', "minutes = '1:30'", lambda r: r['minutes'] == '90', 'slip'),
    ('tours', "'actual time'n > 90", lambda r: clock(r['actual time']) > 90, 'slip'),
    ('tours', "'actual time'n < '1:00'", lambda r: clock(r['actual time']) < 60, 'slip'),
    ('tours', "start < '10:00'", lambda r: clock(r['start']) < 600, 'slip'),
    ('tours', "start >= '9:30' and start <= '11:00'", lambda r: 570 <= clock(r['start']) <= 660, 'slip'),
    ('tours', "start = '09:00'", lambda r: r['start'] == '9:00', 'slip'),
    ('tours', "date < '31/12/2023'", lambda r: day(r['date']) < day('2023-12-31'), 'slip'),
    ('tours', "date < 2024-01-01", lambda r: year(r['date']) < 2024, 'slip'),
    ('tours', "booked = '2024-05-14'", lambda r: r['booked'].startswith('2024-05-14'), 'slip'),
    ('tours', "booked <= '2023-09-30'", lambda r: r['booked'] < '2023-10-01', 'slip'),
    ('tours', "date - booked > 45", lambda r: day(r['date']) - day(r['booked']) > 45, 'slip'),
    ('tours', "date between '2024-07-01' and '2024-07-31'", lambda r: r['date'].endswith('07/2024'), 'slip'),
    ('tours', "month(date) = 'July'", lambda r: month(r['date']) == 7, 'slip'),
    ('tours', "month(date) = 1 and month(date) = 2", lambda r: month(r['date']) in (1, 2), 'slip'),
    ('tours', "year(date) = 23", lambda r: year(r['date']) == 2023, 'slip'),
    ('tours', "postcode = 4109", lambda r: r['postcode'] == '04109', 'slip'),
    ('tours', "postcode < '10000'", lambda r: num(r['postcode']) < 10000, 'slip'),
    ('tours', "'tour no'n = 23", lambda r: r['tour no'] == '0023', 'slip'),
    ('tours', "tour no = '0101'", lambda r: r['tour no'] == '0101', 'slip'),
    ('tours', "language = 'de' and minutes = 45", lambda r: r['language'] == 'DE' and r['minutes'] == '45', 'slip'),
    ('tours', "language <> 'DE' or language <> 'EN'", lambda r: r['language'] in ('FR', 'ES'), 'slip'),
    ('tours', "group = 'Schools' and people > 20", lambda r: r['group'] == 'School' and num(r['people']) > 20, 'slip'),
    ('tours', "guide != 'Anna Berg' and lower(status) = 'booked'", lambda r: every(r['status'] == 'Booked', maybe(r['guide'], r['guide'] != 'Anna Berg')), 'slip'),
    ('tours', "guide = 'Thomas Reyes'", lambda r: r['guide'] == 'Tomas Reyes', 'slip'),
    ('tours', "guide = 'Paul Winter", lambda r: r['guide'] == 'Paul Winter', 'slip'),
    # Loans
    ('loans', "status = 'Refused'", lambda r: r['status'] == 'Refused', 'correct'),
    ('loans', "status = 'Returned' and returned < '2022-01-01'", lambda r: day(r['returned']) < day('2022-01-01'), 'correct'),
    ('loans', "returned > due", lambda r: day(r['returned']) > day(r['due']), 'correct'),
    ('loans', "returned - due > 14", lambda r: day(r['returned']) - day(r['due']) > 14, 'correct'),
    ('loans', "due - sent >= 180 and country = 'DE'", lambda r: day(r['due']) - day(r['sent']) >= 180 and r['country'] == 'DE', 'correct'),
    ('loans', "missing(returned) and due < '2024-01-01'", lambda r: not r['returned'] and day(r['due']) < day('2024-01-01'), 'correct'),
    ('loans', "missing(sent) and status = 'Requested'", lambda r: not r['sent'] and r['status'] == 'Requested', 'correct'),
    ('loans', "country in ('US' 'GB') and value > 20000", lambda r: r['country'] in ('US', 'GB') and num(r['value']) > 20000, 'correct'),
    ('loans', "premium = 0.01", lambda r: r['premium'] == '1%', 'correct'),
    ('loans', "premium < 0.003 and insurer = 'own'", lambda r: r['premium'] == '0.2%' and r['insurer'] == 'own', 'correct'),
    ('loans', "value * premium > 1000", lambda r: num(r['value']) * num(r['premium']) > 1000.001, 'correct'),
    ('loans', "fee = 0 and courier = 'no'", lambda r: r['fee'] == '0' and r['courier'] == 'no', 'correct'),
    ('loans', "not missing(fee) and fee < 200", lambda r: num(r['fee']) < 200, 'correct'),
    ('loans', "sum(fee, value * premium) > 1500", lambda r: (num(r['fee']) if r['fee'] else 0) + num(r['value']) * num(r['premium']) > 1500.001, 'correct'),
    ('loans', "crates >= 6", lambda r: num(r['crates']) >= 6, 'correct'),
    ('loans', "value / crates < 1000", lambda r: num(r['value']) / num(r['crates']) < 1000, 'correct'),
    ('loans', "signed >= '2024-01-01' and crates = 1", lambda r: day(r['signed']) >= day('2024-01-01') and r['crates'] == '1', 'correct'),
    ('loans', "'2022-01-01' <= signed < '2022-07-01'", lambda r: day('2022-01-01') <= day(r['signed']) < day('2022-07-01'), 'correct'),
    ('loans', "(sent - signed) / 86400 > 100", lambda r: day(r['sent']) - day(r['signed']) > 100, 'correct'),
    ('loans', "borrower = 'Coin Cabinet' and year(due) < 2023", lambda r: r['borrower'] == 'Coin Cabinet' and year(r['due']) < 2023, 'correct'),
    ('loans', "substr('loan no'n, 2, 4) = '2021'", lambda r: r['loan no'][1:5] == '2021', 'correct'),
    ('loans', "'loan no'n = 'L2024-004'", lambda r: r['loan no'] == 'L2024-004', 'correct'),
    ('loans', "km > 1000 and country <> 'US'", lambda r: num(r['km']) > 1000 and r['country'] != 'US', 'correct'),
    ('loans', "missing(km) or missing(city)", lambda r: not r['km'] or not r['city'], 'correct'),
    ('loans', "city in ('Lyon' 'Torino') and status <> 'Out'", lambda r: r['city'] in ('Lyon', 'Torino') and r['status'] != 'Out', 'correct'),
    ('loans', "index(lower(borrower), 'museum') > 0 and insurer = 'state'", lambda r: 'museum' in low(r['borrower']) and r['insurer'] == 'state', 'correct'),
    ('loans', "courier = 'yes' and (km < 300 and not missing(km))", lambda r: r['courier'] == 'yes' and num(r['km']) < 300, 'correct'),
    ('loans', "status = 'Out' and due > '2025-06-30'", lambda r: r['status'] == 'Out' and day(r['due']) > day('2025-06-30'), 'correct'),
    ('loans', "year(sent) = 2022 and month(sent) <= 3", lambda r: year(r['sent']) == 2022 and month(r['sent']) <= 3, 'correct'),
    ('loans', "value < 3000", lambda r: num(r['value']) < 3000, 'correct'),
    ('loans', "insurer <> 'own' and premium >= 0.005 and crates > 3", lambda r: r['insurer'] != 'own' and num(r['premium']) >= .005 and num(r['crates']) > 3, 'correct'),
    ('loans', "status in ('Returned' 'Refused') and due < '2022-06-30'", lambda r: r['status'] in ('Returned', 'Refused') and day(r['due']) < day('2022-06-30'), 'correct'),
    ('loans', "country = 'NL' or country = 'CH' and courier = 'no'", lambda r: r['country'] in ('NL', 'CH') and r['courier'] == 'no', 'slip'),
    ('loans', "returned < '2022-06-30'", lambda r: day(r['returned']) < day('2022-06-30'), 'slip'),
    ('loans', "returned < due", lambda r: day(r['returned']) < day(r['due']), 'slip'),
    ('loans', "sent < '2021-07-01' and insurer = 'state'", lambda r: day(r['sent']) < day('2021-07-01') and r['insurer'] == 'state', 'slip'),
    ('loans', "returned <> . and year(due) = 2021", lambda r: r['returned'] != '' and year(r['due']) == 2021, 'correct'),
    ('loans', "returned = null and status = 'Overdue'", lambda r: not r['returned'] and r['status'] == 'Overdue', 'slip'),
    ('loans', "premium > 0.5", lambda r: num(r['premium']) > .005, 'slip'),
    ('loans', "premium = 0.35", lambda r: r['premium'] == '0.35%', 'slip'),
    ('loans', "fee < 250", lambda r: num(r['fee']) < 250, 'slip'),
    ('loans', "fee <= 0", lambda r: r['fee'] == '0', 'slip'),
    ('loans', "km < 50", lambda r: num(r['km']) < 50, 'slip'),
    ('loans', "value > 500 000", lambda r: num(r['value']) > 500000, 'slip'),
    ('loans', "value > '100000'", lambda r: num(r['value']) > 100000, 'slip'),
    ('loans', "status = 'returned' and year(returned) = 2023", lambda r: r['status'] == 'Returned' and year(r['returned']) == 2023, 'slip'),
    ('loans', "status <> 'Retruned'", lambda r: r['status'] != 'Returned', 'slip'),
    ('loans', "status <> 'Out' or status <> 'Overdue'", lambda r: r['status'] not in ('Out', 'Overdue'), 'slip'),
    ('loans', "not status = 'Out' and not status = 'requested' and crates < 3", lambda r: r['status'] not in ('Out', 'Requested') and num(r['crates']) < 3, 'slip'),
    ('loans', "country = 'Germany' and crates = 2", lambda r: r['country'] == 'DE' and r['crates'] == '2', 'slip'),
    ('loans', "country in ('DE' 'AT' 'UK')", lambda r: r['country'] in ('DE', 'AT', 'GB'), 'slip'),
    ('loans', "not (country in ('DE' 'FR' 'IT' 'NL' 'AT' 'Ch'))", lambda r: r['country'] not in ('DE', 'FR', 'IT', 'NL', 'AT', 'CH'), 'slip'),
    ('loans', "signed = '2021-01-02'", lambda r: r['signed'].startswith('2021-01-02'), 'slip'),
    ('loans', "signed < '2021-06-01'", lambda r: day(r['signed']) < day('2021-06-01'), 'slip'),
    ('loans', "sent - signed > 90", lambda r: day(r['sent']) - day(r['signed']) > 90, 'slip'),
    ('loans', "due < '15.03.2022'", lambda r: day(r['due']) < day('2022-03-15'), 'slip'),
    ('loans', "due < '2021-31-12'", lambda r: day(r['due']) < day('2021-12-31'), 'slip'),
    ('loans', "courier = 'y' and km > 500", lambda r: r['courier'] == 'yes' and num(r['km']) > 500, 'slip'),
    ('loans', "courier = no and insurer = own", lambda r: r['courier'] == 'no' and r['insurer'] == 'own', 'slip'),
    ('loans', "city = 'Turin' or city = 'Lyon'", lambda r: r['city'] in ('Torino', 'Lyon'), 'slip'),
    ('loans', "km > 300 and fee = 0 and insurer in ('own' 'borrower')", lambda r: num(r['km']) > 300 and r['fee'] == '0' and r['insurer'] in ('own', 'borrower'), 'correct'),
    ('loans', "weekday(due) = 1 or weekday(due) = 7", lambda r: weekday(r['due']) in (1, 7), 'correct'),
    ('loans', "substr('inventory no'n, 4, 2) = '19' and value > 200000", lambda r: r['inventory no'][3:5] == '19' and num(r['value']) > 200000, 'correct'),
    ('loans', "missing(fee) and status in ('Requested' 'Refused' 'Returned')", lambda r: not r['fee'] and r['status'] in ('Requested', 'Refused', 'Returned'), 'correct'),
    ('loans', "not missing(sent) and due - sent <= 60", lambda r: day(r['due']) - day(r['sent']) <= 60, 'correct'),
    ('loans', "length(city) = 4", lambda r: len(r['city']) == 4, 'correct'),
    ('loans', "round(value * premium, 0.01) = 50 or value >= 500000", lambda r: nearest(num(r['value']) * num(r['premium']), .01) == 50 or num(r['value']) >= 500000, 'correct'),
    ('loans', "upper(borrower) = 'CITY GALLERY' and courier = 'yes'", lambda r: r['borrower'] == 'City Gallery' and r['courier'] == 'yes', 'correct'),
    ('loans', "2 <= crates <= 3 and sent > '2024-06-01'", lambda r: 2 <= num(r['crates']) <= 3 and day(r['sent']) > day('2024-06-01'), 'correct'),
]

updates = [
    # Shop
    ('shop', "price = price * 1.1", "category = 'Toy'", lambda r: {'price': num(r['price']) * 1.1} if r['category'] == 'Toy' else {}, 'correct'),
    ('shop', "price = round(price * 1.05, 0.01)", None, lambda r: {'price': nearest(num(r['price']) * 1.05, .01)}, 'correct'),
    ('shop', "discount = 0.5", "discontinued = 'yes' and stock > 0", lambda r: {'discount': .5} if r['discontinued'] == 'yes' and r['stock'] != '0' else {}, 'correct'),
    ('shop', "discount = .", "discount = 0.05", lambda r: {'discount': None} if r['discount'] == '5%' else {}, 'correct'),
    ('shop', "if stock = 0 then discontinued = 'yes'", None, lambda r: {'discontinued': 'yes'} if r['stock'] == '0' else {}, 'correct'),
    ('shop', "shelf = 'E' || substr(shelf, 2)", "substr(shelf, 1, 1) = 'D'", lambda r: {'shelf': 'E' + r['shelf'][1:]} if r['shelf'][0] == 'D' else {}, 'correct'),
    ('shop', "'min stock'n = 5", "missing('min stock'n)", lambda r: {} if r['min stock'] else {'min stock': 5}, 'correct'),
    ('shop', "'min stock'n = 'min stock'n * 2", "category = 'Postcard' and not missing('min stock'n)", lambda r: {'min stock': num(r['min stock']) * 2} if r['category'] == 'Postcard' else {}, 'correct'),
    ('shop', "supplier = 'Lumen Print GmbH'", "supplier = 'Lumen Print'", lambda r: {'supplier': 'Lumen Print GmbH'} if r['supplier'] == 'Lumen Print' else {}, 'correct'),
    ('shop', "if missing(cost) then cost = round(price * 0.6, 0.01)", None, lambda r: {'cost': nearest(num(r['price']) * .6, .01)} if math.isnan(num(r['cost'])) else {}, 'correct'),
    ('shop', "p = price * (1 - discount); if not missing(p) then price = round(p, 0.05)", None, lambda r: {'price': nearest(num(r['price']) * (1 - num(r['discount'])), .05)}, 'correct'),
    ('shop', "if category = 'Book' then price = price + 1; else if category = 'Mug' then price = price + 0.5", None, lambda r: {'price': num(r['price']) + {'Book': 1, 'Mug': .5}.get(r['category'], nan)}, 'correct'),
    ('shop', "vat = 0.07", "article = 'Colouring Book' or category = 'Postcard'", lambda r: {'vat': .07} if r['article'] == 'Colouring Book' or r['category'] == 'Postcard' else {}, 'correct'),
    ('shop', "'last sold'n = '2024-12-02'; stock = stock - 1", "rid = 41", lambda r: {'last sold': '2024-12-02', 'stock': num(r['stock']) - 1} if r['rid'] == '41' else {}, 'correct'),
    ('shop', "article = upper(article)", "category = 'Jewellery'", lambda r: {'article': r['article'].upper()} if r['category'] == 'Jewellery' else {}, 'correct'),
    ('shop', "price = max(price, 2)", "category = 'Postcard'", lambda r: {'price': max(num(r['price']), 2)} if r['category'] == 'Postcard' else {}, 'correct'),
    ('shop', "price = price * 1,1", "category = 'Mug'", lambda r: {'price': num(r['price']) * 1.1} if r['category'] == 'Mug' else {}, 'slip'),
    ('shop', "price = price + 5%", "category = 'Poster'", lambda r: {'price': num(r['price']) * 1.05} if r['category'] == 'Poster' else {}, 'slip'),
    ('shop', "price = round(price * 1.03, 2)", None, lambda r: {'price': nearest(num(r['price']) * 1.03, .01)}, 'slip'),
    ('shop', "price = '12,50'", "article = 'Mug Logo'", lambda r: {'price': 12.5} if r['article'] == 'Mug Logo' else {}, 'slip'),
    ('shop', "price = 1.250", "article = 'Gold Ring Replica' and price > 1000", lambda r: {'price': 1250} if r['article'] == 'Gold Ring Replica' and num(r['price']) > 1000 else {}, 'slip'),
    ('shop', "discount = 20", "category = 'Poster' and stock > 40", lambda r: {'discount': .2} if r['category'] == 'Poster' and num(r['stock']) > 40 else {}, 'slip'),
    ('shop', "price = price * (1 - discount / 100)", "not missing(discount)", lambda r: {'price': num(r['price']) * (1 - num(r['discount']))}, 'slip'),
    ('shop', "if cost < 2 then 'min stock'n = 25", None, lambda r: {'min stock': 25} if num(r['cost']) < 2 else {}, 'slip'),
    ('shop', "if discount >= 0.2 then shelf = 'S1'; else shelf = 'S2'", "discontinued = 'yes'", lambda r: {} if r['discontinued'] != 'yes' else {'shelf': 'S1' if num(r['discount']) >= .2 else 'S2'} if r['discount'] else None, 'slip'),
    ('shop', "if category = 'Book' then vat = 0.05; if category = 'Toy' then vat = 0.16; else vat = 0.19", None, lambda r: {'vat': {'Book': .05, 'Toy': .16}.get(r['category'], .19)}, 'slip'),
    ('shop', "if stock = 0 then discontinued = 'yes'; discount = 0", None, lambda r: {'discontinued': 'yes', 'discount': 0} if r['stock'] == '0' else {}, 'slip'),
    ('shop', "sku = 5367", "sku = '05366'", lambda r: {'sku': '05367'} if r['sku'] == '05366' else {}, 'slip'),
    ('shop', "supplier = 'Atelier Reuter'", "category = 'jewellery' and missing(supplier)", lambda r: {'supplier': 'Atelier Reuter'} if r['category'] == 'Jewellery' and not r['supplier'] else {}, 'slip'),
    ('shop', "stcok = stock + 10", "article = 'Wooden Lion'", lambda r: {'stock': num(r['stock']) + 10} if r['article'] == 'Wooden Lion' else {}, 'slip'),
    # Tours
    ('tours', "status = 'Cancelled'", "status = 'cancelled'", lambda r: {'status': 'Cancelled'} if r['status'] == 'cancelled' else {}, 'correct'),
    ('tours', "status = upper(substr(status, 1, 1)) || substr(status, 2)", None, lambda r: {'status': r['status'][0].upper() + r['status'][1:]}, 'correct'),
    ('tours', "guide = 'Ines Falk'", "missing(guide) and status = 'Booked'", lambda r: {'guide': 'Ines Falk'} if not r['guide'] and r['status'] == 'Booked' else {}, 'correct'),
    ('tours', "paid = 'yes'", "rid in (1 15 88)", lambda r: {'paid': 'yes'} if r['rid'] in ('1', '15', '88') else {}, 'correct'),
    ('tours', "fee = fee * 0.8", "group = 'School' and not missing(fee)", lambda r: {'fee': num(r['fee']) * .8} if r['group'] == 'School' else {}, 'correct'),
    ('tours', "fee = .", "lower(status) = 'cancelled' and paid = 'no'", lambda r: {'fee': None} if low(r['status']) == 'cancelled' and r['paid'] == 'no' else {}, 'correct'),
    ('tours', "date = date + 7", "status = 'Booked' and '2024-06-01' <= date <= '2024-06-30'", lambda r: {'date': later(r['date'], 7)} if r['status'] == 'Booked' and r['date'].endswith('06/2024') else {}, 'correct'),
    ('tours', "date = date + 1", "weekday(date) = 2 and status = 'Booked'", lambda r: {'date': later(r['date'], 1)} if weekday(r['date']) == 2 and r['status'] == 'Booked' else {}, 'correct'),
    ('tours', "if missing(fee) then fee = minutes * 1.5", "lower(status) = 'done'", lambda r: {'fee': num(r['minutes']) * 1.5} if not r['fee'] and low(r['status']) == 'done' else {}, 'correct'),
    ('tours', "h = substr('actual time'n, 1, 1) + 0; m = substr('actual time'n, 3, 2) + 0; minutes = h * 60 + m", "not missing('actual time'n)", lambda r: {'minutes': clock(r['actual time'])}, 'correct'),
    ('tours', "start = '0' || start", "length(start) = 4", lambda r: {'start': '0' + r['start']} if len(r['start']) == 4 else {}, 'correct'),
    ('tours', "if people > 20 then fee = fee + 30", "not missing(fee)", lambda r: {'fee': num(r['fee']) + 30} if num(r['people']) > 20 else {}, 'correct'),
    ('tours', "rating = .", "guide = 'Ruth Adler' and rating = 1", lambda r: {'rating': None} if r['guide'] == 'Ruth Adler' and r['rating'] == '1' else {}, 'correct'),
    ('tours', "if minutes <= 60 then fee = 75; else if minutes <= 90 then fee = 110; else fee = 140", "status = 'Booked'", lambda r: {'fee': 75 if num(r['minutes']) <= 60 else 110 if r['minutes'] == '90' else 140} if r['status'] == 'Booked' else {}, 'correct'),
    ('tours', "if language = 'DE' or language = 'EN' then language = lower(language)", None, lambda r: {'language': low(r['language'])} if r['language'] in ('DE', 'EN') else {}, 'correct'),
    ('tours', "if missing(people) then; else if people < 10 then group = 'Small'; else if people > 25 then group = 'Large'", "group = 'Adults'", lambda r: {} if r['group'] != 'Adults' else {'group': 'Small'} if num(r['people']) < 10 else {'group': 'Large'} if num(r['people']) > 25 else {}, 'correct'),
    ('tours', "booked = booked + 3600", "'2024-03-31' <= booked < '2024-04-30'", lambda r: {'booked': (when(r['booked']) + datetime.timedelta(hours=1)).isoformat()} if '2024-03-31' <= r['booked'] < '2024-04-30' else {}, 'correct'),
    ('tours', "if people < 10 then fee = 60", "group = 'Family'", lambda r: {'fee': 60} if r['group'] == 'Family' and num(r['people']) < 10 else {}, 'slip'),
    ('tours', "if people > 15 then minutes = 90; else minutes = 60", "group = 'School'", lambda r: {'minutes': 90 if num(r['people']) > 15 else 60} if r['group'] == 'School' and r['people'] else {}, 'slip'),
    ('tours', "minutes = '1:30'", "minutes = 120 and language = 'FR'", lambda r: {'minutes': 90} if r['minutes'] == '120' and r['language'] == 'FR' else {}, 'slip'),
    ('tours', "minutes = 1.5", "rid = 12", lambda r: {'minutes': 90} if r['rid'] == '12' else {}, 'slip'),
    ('tours', "date = '15/06/2024'", "'tour no'n = '0029'", lambda r: {'date': '2024-06-15'} if r['tour no'] == '0029' else {}, 'slip'),
    ('tours', "start = '10:00'", "start < '10:00' and group = 'Seniors'", lambda r: {'start': '10:00'} if clock(r['start']) < 600 and r['group'] == 'Seniors' else {}, 'slip'),
    ('tours', "status = 'Done'", "status = 'Booked' and date < '30.06.2024'", lambda r: {'status': 'Done'} if r['status'] == 'Booked' and day(r['date']) < day('2024-06-30') else {}, 'slip'),
    ('tours', "paid = 'no'", "status = 'No show'", lambda r: {'paid': 'no'} if r['status'] == 'No-show' else {}, 'slip'),
    ('tours', "paid = yes", "fee = 90 and paid = 'no'", lambda r: {'paid': 'yes'} if num(r['fee']) == 90 and r['paid'] == 'no' else {}, 'slip'),
    ('tours', "fee = fee * 1.1", "group = 'Company' or group = 'Adults' and year(date) = 2024", lambda r: {'fee': num(r['fee']) * 1.1} if r['group'] in ('Company', 'Adults') and year(r['date']) == 2024 else {}, 'slip'),
    ('tours', "fee = fee / 2", "status = 'Cancelled'", lambda r: {'fee': num(r['fee']) / 2} if low(r['status']) == 'cancelled' else {}, 'slip'),
    ('tours', "if status = 'Done' then paid = 'yes'; else paid = 'no'", None, lambda r: {'paid': 'yes' if low(r['status']) == 'done' else 'no'}, 'slip'),
    ('tours', "booked = booked + 1", "booked < '2023-09-01'", lambda r: {'booked': (when(r['booked']) + datetime.timedelta(1)).isoformat()} if r['booked'] < '2023-09-01' else {}, 'slip'),
    ('tours', "guide = 'Anna Berg-Lenz'", "guide = 'Anna berg'", lambda r: {'guide': 'Anna Berg-Lenz'} if r['guide'] == 'Anna Berg' else {}, 'slip'),
    # Exhibits
    ('exhibits', "room = '05'", "room = '03'", lambda r: {'room': '05'} if r['room'] == '03' else {}, 'correct'),
    ('exhibits', "'on display'n = 'no'; room = ''", "condition = 'in restoration'", lambda r: {'on display': 'no', 'room': None} if r['condition'] == 'in restoration' else {}, 'correct'),
    ('exhibits', "condition = lower(condition)", None, lambda r: {'condition': low(r['condition'])}, 'correct'),
    ('exhibits', "artist = 'unknown'", "missing(artist)", lambda r: {} if r['artist'] else {'artist': 'unknown'}, 'correct'),
    ('exhibits', "humidity = 0.5", "kind in ('Textile' 'Photograph') and humidity > 0.5", lambda r: {'humidity': .5} if r['kind'] in ('Textile', 'Photograph') and num(r['humidity']) > .5 else {}, 'correct'),
    ('exhibits', "'insured value'n = round('insured value'n * 1.08, 100)", "'insured value'n >= 10000", lambda r: {'insured value': nearest(num(r['insured value']) * 1.08, 100)} if num(r['insured value']) >= 10000 else {}, 'correct'),
    ('exhibits', "'last check'n = '2024-11-15'", "room in ('01' '02')", lambda r: {'last check': '2024-11-15'} if r['room'] in ('01', '02') else {}, 'correct'),
    ('exhibits', "'inventory no'n = 'MG' || substr('inventory no'n, 3)", "year(acquired) >= 2010", lambda r: {'inventory no': 'MG' + r['inventory no'][2:]} if year(r['acquired']) >= 2010 else {}, 'correct'),
    ('exhibits', "weight = weight * 1000", "kind = 'Coin' and not missing(weight)", lambda r: {'weight': num(r['weight']) * 1000} if r['kind'] == 'Coin' else {}, 'correct'),
    ('exhibits', "if title = 'Sampler' then do; title = 'Stitched Sampler'; humidity = 0.45; end", None, lambda r: {'title': 'Stitched Sampler', 'humidity': .45} if r['title'] == 'Sampler' else {}, 'correct'),
    ('exhibits', "room = 5", "room = '04' and kind = 'Print'", lambda r: {'room': '05'} if r['room'] == '04' and r['kind'] == 'Print' else {}, 'slip'),
    ('exhibits', "humidity = 45", "kind = 'Print'", lambda r: {'humidity': .45} if r['kind'] == 'Print' else {}, 'slip'),
    ('exhibits', "humidity = humidity + 5", "humidity = 0.45", lambda r: {'humidity': .5} if r['humidity'] == '45%' else {}, 'slip'),
    ('exhibits', "'insured value'n = 'insured value'n * 1.2", "made < 1700", lambda r: {'insured value': num(r['insured value']) * 1.2} if num(r['made']) < 1700 else {}, 'slip'),
    ('exhibits', "'insured value'n = 25,000", "title = 'Altar Cloth'", lambda r: {'insured value': 25000} if r['title'] == 'Altar Cloth' else {}, 'slip'),
    ('exhibits', "condition = 'fair'", "condition = 'poor' and 'on display'n = 'yes'", lambda r: {'condition': 'fair'} if low(r['condition']) == 'poor' and r['on display'] == 'yes' else {}, 'slip'),
    ('exhibits', "if made < 1800 then humidity = 0.45; else humidity = 0.55", "kind = 'Painting'", lambda r: {'humidity': .45 if num(r['made']) < 1800 else .55} if r['kind'] == 'Painting' and r['made'] else {}, 'slip'),
    ('exhibits', "room = ''", "'on display'n <> 'Yes'", lambda r: {'room': None} if r['on display'] == 'no' else {}, 'slip'),
    ('exhibits', "title = Cathedral", "title = 'Cathedral, West Front'", lambda r: {'title': 'Cathedral'} if r['title'].startswith('Cathedral') else {}, 'slip'),
    # Loans
    ('loans', "due = due + 30", "status = 'Out' and borrower = 'Stadtmuseum'", lambda r: {'due': later(r['due'], 30)} if r['status'] == 'Out' and r['borrower'] == 'Stadtmuseum' else {}, 'correct'),
    ('loans', "status = 'Returned'; returned = '2024-11-28'", "'loan no'n = 'L2024-004'", lambda r: {'status': 'Returned', 'returned': '2024-11-28'} if r['loan no'] == 'L2024-004' else {}, 'correct'),
    ('loans', "if status = 'Out' and due < '2024-12-01' then status = 'Overdue'", None, lambda r: {'status': 'Overdue'} if r['status'] == 'Out' and day(r['due']) < day('2024-12-01') else {}, 'correct'),
    ('loans', "late = returned - due; if late > 10 then fee = sum(fee, late * 5)", None, lambda r: {'fee': (num(r['fee']) if r['fee'] else 0) + (day(r['returned']) - day(r['due'])) * 5} if day(r['returned']) - day(r['due']) > 10 else {}, 'correct'),
    ('loans', "city = 'Turin'", "city = 'Torino'", lambda r: {'city': 'Turin'} if r['city'] == 'Torino' else {}, 'correct'),
    ('loans', "premium = 0.005", "premium = 0.0035 and value > 50000", lambda r: {'premium': .005} if r['premium'] == '0.35%' and num(r['value']) > 50000 else {}, 'correct'),
    ('loans', "if country = 'US' then courier = 'yes'; else if km > 1000 then courier = 'yes'", None, lambda r: {'courier': 'yes'} if r['country'] == 'US' or num(r['km']) > 1000 else {}, 'correct'),
    ('loans', "fee = 0", "missing(fee) and insurer = 'state'", lambda r: {'fee': 0} if not r['fee'] and r['insurer'] == 'state' else {}, 'correct'),
    ('loans', "fee = fee * 1.1", "fee > 0 and status <> 'returned'", lambda r: {'fee': num(r['fee']) * 1.1} if num(r['fee']) > 0 and r['status'] != 'Returned' else {}, 'slip'),
    ('loans', "city = 'Bonn'", "borrower = 'Stadtmuseum' and missing(city)", lambda r: {'city': 'Bonn'} if r['borrower'] == 'Stadtmuseum' and not r['city'] else {}, 'correct'),
    ('loans', "premium = 0.5", "premium = 0.0035 and insurer = 'own'", lambda r: {'premium': .005} if r['premium'] == '0.35%' and r['insurer'] == 'own' else {}, 'slip'),
    ('loans', "fee = value * premium / 100", "insurer = 'borrower' and missing(fee)", lambda r: {'fee': num(r['value']) * num(r['premium'])} if r['insurer'] == 'borrower' and not r['fee'] else {}, 'slip'),
    ('loans', "if missing(km) then km = 500; else km = km + 20", "country = 'DE'", lambda r: {} if r['country'] != 'DE' else {'km': num(r['km']) + 20 if r['km'] else 500}, 'correct'),
    ('exhibits', "artist = 'Workshop of ' || artist", "artist = 'Emil Sander' and 1480 <= made < 1850", lambda r: {'artist': 'Workshop of Emil Sander'} if r['artist'] == 'Emil Sander' and num(r['made']) < 1850 else {}, 'correct'),
    ('tours', "total = fee; if group = 'Seniors' then total = total - 10; fee = max(total, 60)", "status = 'Booked' and not missing(fee)", lambda r: {'fee': max(num(r['fee']) - 10 * (r['group'] == 'Seniors'), 60)} if r['status'] == 'Booked' and r['fee'] else {}, 'correct'),
    ('loans', "if returned <= due then fee = 0", None, lambda r: {'fee': 0} if day(r['returned']) <= day(r['due']) else {}, 'slip'),
    ('loans', "due = 2025-03-31", "borrower = 'Folk Museum' and status = 'Out'", lambda r: {'due': '2025-03-31'} if r['borrower'] == 'Folk Museum' and r['status'] == 'Out' else {}, 'slip'),
    ('loans', "if km < 200 then courier = 'no'; else courier = 'yes'", None, lambda r: {'courier': 'no' if num(r['km']) < 200 else 'yes'} if r['km'] else {}, 'slip'),
    ('loans', "status = 'Overdue'", "due < '2024-12-01' and status = 'out'", lambda r: {'status': 'Overdue'} if r['status'] == 'Out' and day(r['due']) < day('2024-12-01') else {}, 'slip'),
    ('loans', "country = 'UK'", "country == 'GB'", lambda r: {'country': 'UK'} if r['country'] == 'GB' else {}, 'slip'),
]


def tidy(meant):
    """Leaves out new values that can't be computed: there, the old ones stay."""
    def changes(r):
        cells = meant(r)
        return cells and {name: value for name, value in cells.items() if value == value}
    return changes


updates = [(table, program, where, tidy(meant), kind) for table, program, where, meant, kind in updates]
