import { createHash } from 'node:crypto';

export interface InlineDocumentParts {
  /** Already markup: whoever shows others' words writes them as text, from the script. */
  body: string;
  style: string;
  script: string;
  title?: string;
  language?: string;
}

export interface InlineDocument {
  html: string;
  /** As `sha256-…`, the way a policy names them. */
  scriptHash: string;
  styleHash: string;
  /** Loads the document without any request. */
  address: string;
}

/** The engine hashes a text after it has made every line end a single line feed. */
export const inlineHash = (text: string) =>
  `sha256-${createHash('sha256').update(text.replace(/\r\n?/g, '\n')).digest('base64')}`;

/** A document of our own that reaches nothing: its one script and its one style run by their hashes, and nothing else. */
export function inlineDocument({
  body,
  style,
  script,
  title = '',
  language = 'en',
}: InlineDocumentParts): InlineDocument {
  // It would end the element in the middle, and what follows would be markup.
  if (/<\/script/i.test(script) || /<\/style/i.test(style))
    throw new Error('A script or style closes its own element.');
  const [scriptHash, styleHash] = [inlineHash(script), inlineHash(style)];
  const policy = [
    "default-src 'none'",
    `script-src '${scriptHash}'`,
    `style-src '${styleHash}'`,
    ...['img-src', 'connect-src', 'form-action', 'base-uri', 'frame-ancestors'].map(name => `${name} 'none'`),
  ].join('; ');
  const html = [
    `<!doctype html><html lang="${escaped(language)}"><head><meta charset="utf-8">`,
    `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
    `<title>${escaped(title)}</title><style>${style}</style></head>`,
    `<body>${body}<script>${script}</script></body></html>`,
  ].join('');
  return { html, scriptHash, styleHash, address: `data:text/html;charset=utf-8,${encodeURIComponent(html)}` };
}

const escaped = (text: string) => text.replace(/[&<>"]/g, sign => `&#${sign.charCodeAt(0)};`);
