export const sourceWords = {
  fromFolder: { zh: '来自文件夹', en: 'From the folder' },
  wentBack: { zh: '回到之前的状态', en: 'Back to an earlier state' },
  edited: { zh: (path: string) => `修改 ${path}`, en: (path: string) => `Edit ${path}` },
  changed: { zh: '项目的改动', en: 'Changes to the project' },
} as const;
