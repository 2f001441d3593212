export const documentsWords = {
  title: { zh: '扫描件和文件格式', en: 'Scans and file formats' },
  about: { zh: '在这台电脑上识别扫描件、转换文件', en: 'Reads scanned pages and converts files here' },
  on: { zh: '已开启', en: 'On' },
  partly: { zh: '部分开启', en: 'Partly on' },
  off: { zh: '已关闭', en: 'Off' },
  ocr: { zh: '本机识别（OCR）', en: 'Read scanned documents here' },
  ocrAbout: {
    zh: '在这台电脑上识别图片和扫描件里的文字。',
    en: 'Text in pictures and scans is recognised on this computer.',
  },
  convert: { zh: '在本机转换文件', en: 'Convert files here' },
  convertAbout: {
    zh: 'Vesk 可以在这台电脑上把文件转换成其他格式。',
    en: 'The assistant may turn files into other formats on this computer.',
  },
  engines: { zh: '管理转换程序', en: 'Look after the converters' },
  enginesAbout: {
    zh: '执行器自己管理转换文件的程序。',
    en: 'The Local Runner manages the programs that convert files.',
  },
  converter: { zh: '文档转换器', en: 'Document converter' },
  ready: {
    zh: (version: string) => `可以使用 ${version}`.trim(),
    en: (version: string) => `Ready ${version}`.trim(),
  },
  notReady: { zh: '不能使用', en: 'It can’t be used' },
  notInstalled: { zh: '未安装', en: 'Not installed' },
  checkAgain: { zh: '重新检查', en: 'Check again' },
} as const;

/** What has to be in order before a document is converted. */
export const checkWords = {
  signature: { zh: '签名', en: 'Signature' },
  patchVersion: { zh: '安全更新', en: 'Security updates' },
  sandbox: { zh: '沙箱', en: 'Sandbox' },
  conversion: { zh: '试转换', en: 'Trial conversion' },
} as const;

export const checkStateWords = {
  passed: { zh: '通过', en: 'Passed' },
  failed: { zh: '未通过', en: 'Failed' },
  not_run: { zh: '未检查', en: 'Not checked' },
  unknown: { zh: '未知', en: 'Unknown' },
} as const;
