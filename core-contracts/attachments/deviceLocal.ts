/** Documents that stay on a device: Core holds a reference without content, and runs name it. */
export const DEVICE_LOCAL_ATTACHMENT_FORMATS = [
  'pdf',
  'docx',
  'xlsx',
  'pptx',
  'doc',
  'xls',
  'ppt',
  'text',
  'markdown',
  'csv',
] as const;
export const DEVICE_LOCAL_FILE_MAX_BYTES = 20 * 1024 * 1024;
