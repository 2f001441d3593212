/** What the ferry's site offers beside its pages. */
import { crc32 } from 'node:zlib';

const ROWS = [
  ['From', 'To', 'Price'],
  ['Old Harbour', 'North Island', '12'],
  ['North Island', 'Old Harbour', '12'],
];

/** A page with one line of text. */
function pdf(text: string): Buffer {
  const drawn = `BT /F1 24 Tf 60 760 Td (${text}) Tj ET`;
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>',
    `<</Length ${drawn.length}>>stream\n${drawn}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ];
  let written = '%PDF-1.4\n';
  const places = objects.map((object, at) => {
    const place = written.length;
    written += `${at + 1} 0 obj${object}endobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const count = objects.length + 1;
  const table = `xref\n0 ${count}\n0000000000 65535 f \n${places.join('')}`;
  return Buffer.from(`${written}${table}trailer<</Size ${count}/Root 1 0 R>>\nstartxref\n${written.length}\n%%EOF`);
}

/** Nothing in it is compressed. */
function zip(files: Readonly<Record<string, string>>): Buffer {
  const entries: Buffer[] = [];
  const index: Buffer[] = [];
  let place = 0;
  for (const [name, text] of Object.entries(files)) {
    const [path, content] = [Buffer.from(name), Buffer.from(text)];
    // Version, flags, method, time, date, checksum, both sizes, the length of the name, nothing more.
    const facts = Buffer.alloc(26);
    facts.writeUInt16LE(20, 0);
    facts.writeUInt16LE(0x21, 8);
    facts.writeUInt32LE(crc32(content), 10);
    facts.writeUInt32LE(content.length, 14);
    facts.writeUInt32LE(content.length, 18);
    facts.writeUInt16LE(path.length, 22);
    const entry = Buffer.concat([Buffer.from('PK\x03\x04'), facts, path, content]);
    const found = Buffer.alloc(14);
    found.writeUInt32LE(place, 10);
    entries.push(entry);
    index.push(Buffer.from('PK\x01\x02\x14\x00', 'latin1'), facts, found, path);
    place += entry.length;
  }
  const list = Buffer.concat(index);
  const end = Buffer.alloc(18);
  end.writeUInt16LE(entries.length, 4);
  end.writeUInt16LE(entries.length, 6);
  end.writeUInt32LE(list.length, 8);
  end.writeUInt32LE(place, 12);
  return Buffer.concat([...entries, list, Buffer.from('PK\x05\x06'), end]);
}

const OFFICE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
const NAMES = 'http://schemas.openxmlformats.org';
const RELATIONS = `${NAMES}/officeDocument/2006/relationships`;
const xml = (body: string) => `<?xml version="1.0" encoding="UTF-8"?>${body}`;
const related = (kind: string, target: string) =>
  xml(
    `<Relationships xmlns="${NAMES}/package/2006/relationships"><Relationship Id="r1" Type="${RELATIONS}/${kind}" Target="${target}"/></Relationships>`,
  );

const sheet = (rows: readonly string[][]) =>
  zip({
    '[Content_Types].xml': xml(
      `<Types xmlns="${NAMES}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/book.xml" ContentType="${OFFICE}.main+xml"/><Override PartName="/sheet.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml"/></Types>`,
    ),
    '_rels/.rels': related('officeDocument', 'book.xml'),
    '_rels/book.xml.rels': related('worksheet', 'sheet.xml'),
    'book.xml': xml(
      `<workbook xmlns="${NAMES}/spreadsheetml/2006/main" xmlns:r="${RELATIONS}"><sheets><sheet name="Prices" sheetId="1" r:id="r1"/></sheets></workbook>`,
    ),
    'sheet.xml': xml(
      `<worksheet xmlns="${NAMES}/spreadsheetml/2006/main"><sheetData>${rows
        .map(row => `<row>${row.map(cell => `<c t="inlineStr"><is><t>${cell}</t></is></c>`).join('')}</row>`)
        .join('')}</sheetData></worksheet>`,
    ),
  });

export const FERRY_FILES: Readonly<Record<string, { type: string; bytes: Buffer }>> = {
  // Nothing in this path says that it is a file.
  '/timetable/print': { type: 'application/pdf', bytes: pdf('Island Ferry: 7:30, 9:10, 10:50, 12:30') },
  '/prices.xlsx': { type: OFFICE, bytes: sheet(ROWS) },
  '/all.zip': { type: 'application/zip', bytes: zip({ 'prices.csv': ROWS.map(row => row.join()).join('\n') }) },
};
