// Shows a stream from standard input as its readers see it.
import { tableFromIPC } from 'apache-arrow';

const pieces = [];
for await (const piece of process.stdin) pieces.push(piece);
const table = tableFromIPC(Buffer.concat(pieces));

const show = (facts) => console.log(JSON.stringify(facts));
show(Object.fromEntries(table.schema.metadata));
for (const field of table.schema.fields) {
  const column = table.getChild(field.name);
  show([field.name, String(field.type), Object.fromEntries(field.metadata), [...column]]);
  if (String(field.type) !== 'Float64') continue;
  const { buffer, byteOffset, length } = column.data[0].values;
  const bits = new BigUint64Array(buffer, byteOffset, length);
  show([...bits].filter((_, row) => column.get(row) === null).map((kind) => kind.toString(16)));
}
