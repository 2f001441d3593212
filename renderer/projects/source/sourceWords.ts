export const sourceWords = {
  noFolder: {
    zh: '这个对话不在这台电脑的文件夹里工作。可以在“项目”里添加文件夹，并在那里开始对话。',
    en: 'This chat isn’t linked to a folder on this computer. Add one under Projects and start a chat there.',
  },
} as const;
