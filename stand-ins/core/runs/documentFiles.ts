/** The document that the local Core writes: a page, and the outline that it was made from. */
import {
  ASSISTANT_DOCUMENT_MIME_TYPES,
  ASSISTANT_DOCUMENT_SPEC_FILE_PATH,
} from '../../../core-contracts/run-step-facts/document.ts';

const OUTLINES = {
  en: {
    title: 'A weekend in the mountains',
    sections: [
      { title: 'To wear', items: ['Boots that are worn in', 'A jacket against rain', 'A warm hat'] },
      { title: 'To eat', items: ['Bread, cheese and apples', 'Two litres of water each'] },
      { title: 'To be safe', items: ['The map, on paper too', 'A lamp with full batteries'] },
    ],
  },
  zh: {
    title: '周末进山清单',
    sections: [
      { title: '穿戴', items: ['穿惯了的登山鞋', '防雨外套', '保暖的帽子'] },
      { title: '吃喝', items: ['面包、奶酪和苹果', '每人两升水'] },
      { title: '安全', items: ['地图，再带一份纸质的', '充满电的头灯'] },
    ],
  },
};

/** One that only a Mac opens, unless Core converts it. */
export const pagesDocument = { filePath: 'document.pages', mimeType: 'application/vnd.apple.pages', content: 'pages' };

export function documentFiles(chinese: boolean) {
  const lang = chinese ? 'zh' : 'en';
  const outline = OUTLINES[lang];
  const sections = outline.sections.map(
    ({ title, items }) => `<h2>${title}</h2>\n<ul>\n${items.map(item => `<li>${item}</li>`).join('\n')}\n</ul>`,
  );
  const head = `<!doctype html>\n<html lang="${lang}">\n<meta charset="utf-8">\n<title>${outline.title}</title>`;
  const page = `${head}\n<h1>${outline.title}</h1>\n${sections.join('\n')}\n</html>\n`;
  return {
    title: outline.title,
    sectionCount: outline.sections.length,
    files: [
      { filePath: 'document.html', mimeType: ASSISTANT_DOCUMENT_MIME_TYPES.html, content: page },
      {
        filePath: ASSISTANT_DOCUMENT_SPEC_FILE_PATH,
        mimeType: 'application/json',
        content: JSON.stringify(outline, null, 2),
      },
    ],
  };
}
