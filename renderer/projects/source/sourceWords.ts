export const sourceWords = {
  noFolder: {
    zh: '这个对话不属于任何项目。可以在“项目”里添加文件夹，并在那里开始对话。',
    en: 'This chat isn’t part of a project. Add a folder under Projects and start a chat there.',
  },
  fromFolder: { zh: '来自文件夹', en: 'From the folder' },
  wentBack: { zh: '回到之前的状态', en: 'Back to an earlier state' },
  edited: { zh: (path: string) => `修改 ${path}`, en: (path: string) => `Edit ${path}` },
  changed: { zh: '项目的改动', en: 'Changes to the project' },
} as const;
