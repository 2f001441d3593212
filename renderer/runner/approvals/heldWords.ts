import type { Text } from '../../words/useWords.ts';

export const heldWords = {
  deletions: (count: number) => ({
    zh: `要删除这 ${count} 个文件吗？`,
    en: count === 1 ? 'Delete this file?' : `Delete these ${count} files?`,
  }),
  deletionsAbout: {
    zh: '一条命令一次删除了很多文件，所以它们已被放回。',
    en: 'A command deleted many at once, so they were put back.',
  },
  deleteThem: { zh: '确认删除', en: 'Delete these files' },
  keepThem: { zh: '保留文件', en: 'Keep the files' },

  proposal: (path: string) => ({ zh: `要更改 ${path} 吗？`, en: `Change ${path}?` }),
  proposalAbout: {
    zh: '它决定这台电脑上会运行哪些程序，所以还没有写入。',
    en: 'It decides which programs run on this computer, so nothing has been written yet.',
  },
  copy: (count: number) => ({
    zh: `要把副本中的 ${count} 处更改放入文件夹吗？`,
    en: count === 1 ? 'Apply the change from the copy?' : `Apply the ${count} changes from the copy?`,
  }),
  copyAbout: { zh: '文件夹本身还没有改动。', en: 'The folder itself is still as it was.' },
  list: (count: number) => ({
    zh: `要执行这 ${count} 项文件操作吗？`,
    en: count === 1 ? 'Carry out this file operation?' : `Carry out these ${count} file operations?`,
  }),
  apply: { zh: '应用', en: 'Apply' },
  leave: { zh: '放弃', en: 'Leave as it is' },

  refused: (paths: readonly string[]) => {
    const named = paths.slice(0, 3).join(', ');
    const more = paths.length - 3;
    return {
      zh: `没有应用：${named || '文件夹'}${more > 0 ? `等 ${paths.length} 个文件` : ''}之后又有改动。`,
      en: `Nothing was applied: ${named || 'the folder'}${more > 0 ? ` and ${more} more` : ''} changed meanwhile.`,
    };
  },
  kept: (count: number) => ({
    zh: `${count} 个文件之后又有改动，所以没有删除。`,
    en: count === 1 ? 'One file was kept, since it has changed.' : `${count} files were kept, since they have changed.`,
  }),
  left: (count: number) => ({
    zh: `${count} 项没有应用，因为文件之后又有改动。`,
    en: count === 1 ? 'One of the changes was left out.' : `${count} of the changes were left out.`,
  }),
  expired: { zh: '副本中的更改没有应用。', en: 'The changes from the copy weren’t applied.' },
  expiredAbout: {
    zh: '在你决定之前任务已结束。文件夹保持原样。',
    en: 'The task ended before you decided. The folder is as it was.',
  },
  restored: (count: number) => ({
    zh: `${count} 个文件已恢复原样。`,
    en: count === 1 ? 'One file was put back as it was.' : `${count} files were put back as they were.`,
  }),
  notRestored: { zh: '有文件没能放回原处。', en: 'Not every file could be put back.' },
  occupied: (count: number) => ({
    zh: `${count} 个文件无法放回：原处已有别的内容。`,
    en:
      count === 1
        ? 'For one of them, something else is in its place.'
        : `For ${count} of them, something else is in their place.`,
  }),
  notRun: { zh: '命令没有运行。', en: 'The command wasn’t run.' },
  seen: { zh: '知道了', en: 'OK' },
} as const;

/** Why the folder could not be made ready for a command. */
export const abortWords = {
  too_large: { zh: '文件夹太大，无法先做保护。', en: 'The folder is too large to be protected first.' },
  disk_full: {
    zh: '磁盘空间不足，无法先保护文件夹里的文件。',
    en: 'The disk is too full to protect the folder’s files first.',
  },
  timeout: { zh: '准备文件夹用时太长。', en: 'Getting the folder ready took too long.' },
  failed: { zh: '无法先保护文件夹里的文件。', en: 'The folder’s files couldn’t be protected first.' },
} as const;

export const rememberWords = {
  remember: {
    zh: (count: number) => `以后也允许这 ${count} 项操作…`,
    en: (count: number) =>
      count === 1 ? 'Always allow what you allowed here…' : `Always allow these ${count} actions…`,
  },
  notRemembered: { zh: '没有记住，请再试一次。', en: 'This wasn’t remembered. Please try again.' },
} as const;

const notConfirmed = { zh: '你没有在系统确认框中确认。', en: 'You didn’t confirm it in the system dialog.' };
const automated = {
  zh: '这个窗口由程序操控，所以这里不能确认。',
  en: 'This window is being controlled by a program, so nothing can be confirmed here.',
};
const settled = { zh: '它已不再等待决定。', en: 'This no longer needs your answer.' };

/** By code, where the person can make something of it. */
export const heldRefusals: Readonly<Partial<Record<string, Text>>> = {
  held_deletions_dialog_cancelled: notConfirmed,
  file_batch_dialog_cancelled: notConfirmed,
  held_deletions_automation_context: automated,
  approval_automation_context: automated,
  held_deletions_not_found: settled,
  file_batch_decided: settled,
  file_batch_expired: settled,
  revision_conflict: {
    zh: '文件之后又被改动，所以没有应用。你可以放弃这项更改。',
    en: 'The file has changed since, so this wasn’t applied. You can leave it as it is.',
  },
};
