import { showInFolder } from '../page/showInFolder.ts';
import type { Text } from '../words/useWords.ts';
import type { FileTrouble } from './state/chosenFiles.ts';

export const attachmentWords = {
  keep: { zh: '加入资料，以后的回答可以引用', en: 'Add to your sources, for later answers too' },
  kept: { zh: '已加入资料', en: 'Added to your sources' },
  notKept: { zh: '没能加入资料。点按重试。', en: 'This could not be added to your sources. Click to try again.' },
  files: { zh: '文件…', en: 'Files…' },
  folder: { zh: '文件夹…', en: 'Folder…' },
  fits: {
    zh: (fits: number, of: number) => (fits === of ? `${of} 个文件` : `${of} 个文件可放入 ${fits} 个`),
    en: (fits: number, of: number) => (fits < of ? `${fits} of ${of} files fit` : of === 1 ? '1 file' : `${of} files`),
  },
  leftOut: { zh: '没有一起发送', en: 'Not included' },
  allOfIt: { zh: '其中的文件都会一起发送', en: 'All its files are included' },
  emptyFolder: { zh: '这个文件夹是空的', en: 'This folder is empty' },
  andMore: { zh: '这个文件夹里还有更多内容。', en: 'There is more in this folder.' },
  moreFiles: {
    zh: (count: number) => `还有 ${count} 个`,
    en: (count: number) => `and ${count} more`,
  },
  inProject: {
    zh: (count: number) => `此项目中的 ${count} 项内容`,
    en: (count: number) => (count === 1 ? '1 entry in this project' : `${count} entries in this project`),
  },
  staysHere: { zh: '留在这台电脑', en: 'Stays here' },
  sizeStays: { zh: (size: string) => `${size}，留在这台电脑`, en: (size: string) => `${size}, stays here` },
  search: { zh: '在文档中查找', en: 'Search in this document' },
  notFound: { zh: '没有找到', en: 'Nothing found' },
  noText: { zh: '其中没有可读取的文字。', en: 'No text can be read in it.' },
  onlyBeginning: { zh: '这里只显示开头部分。', en: 'Only its beginning is shown here.' },
  notReadableHere: {
    zh: '这台电脑暂时无法读取文档，请稍后再添加。',
    en: 'This computer can’t read documents right now. Add them a little later.',
  },
  notReadableThere: {
    zh: 'VeskBrell 服务暂时无法使用留在这台电脑上的文档。',
    en: 'The service can’t work with documents that stay here right now.',
  },
  localDocument: { zh: '文档', en: 'Document' },
  notAdded: { zh: '未添加', en: 'Not added' },
  remove: { zh: (name: string) => `移除“${name}”`, en: (name: string) => `Remove “${name}”` },
  retry: { zh: (name: string) => `重新上传“${name}”`, en: (name: string) => `Upload “${name}” again` },
  several: { zh: (count: number) => `${count} 个文件`, en: (count: number) => `${count} files` },
  sentOf: {
    zh: (sent: string, size: string) => `${sent} / ${size}`,
    en: (sent: string, size: string) => `${sent} of ${size}`,
  },
  waitsToGo: { zh: '等待上传', en: 'Waiting to upload' },
  notRead: { zh: '已上传，尚未读取', en: 'Uploaded, not read yet' },
  looking: { zh: '正在检查…', en: 'Checking…' },
  chosen: { zh: '附件', en: 'Attached' },

  open: { zh: (name: string) => `查看“${name}”`, en: (name: string) => `View “${name}”` },
  play: { zh: (name: string) => `播放“${name}”`, en: (name: string) => `Play “${name}”` },
  download: { zh: (name: string) => `下载“${name}”`, en: (name: string) => `Download “${name}”` },
  downloadIt: { zh: '下载', en: 'Download' },
  stopDownload: { zh: '停止下载', en: 'Stop download' },
  show: showInFolder,
  noPicture: { zh: '无法显示这张图片。', en: 'This picture can’t be shown.' },
  gone: { zh: '已不在云端', en: 'No longer available' },
  granted: { zh: '可在云端读取', en: 'May be read in the cloud' },
  declined: { zh: '不在云端读取', en: 'Not read in the cloud' },
  deleted: { zh: '已从云端删除', en: 'Deleted from the cloud' },
  cleared_by_policy: { zh: '云端已不保留原文件', en: 'Read, and no longer kept in the cloud' },
  grantedForAll: {
    zh: (kind: string) => `此对话中的 ${kind} 文档可在云端读取。`,
    en: (kind: string) => `${kind} documents of this chat may be read in the cloud.`,
  },
  withdraw: { zh: '撤回', en: 'Withdraw' },
  askAgain: { zh: '下次再问', en: 'Ask me again' },
  notWithdrawn: { zh: '未能撤回，请重试', en: 'Not withdrawn: try again' },
  uploadedFile: { zh: '已上传的文件', en: 'Uploaded file' },
  settle: { zh: '先重试或移除标红的文件', en: 'Retry or remove the marked files first' },
} as const;

const both = (zh: string, en: string): Text => ({ zh, en });

/** Of sizes as people know them. */
export function sizeText(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB'] as const;
  let at = 0;
  let size = bytes;
  for (; size >= 1_000 && at < units.length - 1; at++) size /= 1_024;
  return `${at === 0 || size >= 10 ? Math.round(size) : size.toFixed(1)} ${units[at]}`;
}

const WORDS: Readonly<Record<string, Text>> = {
  empty: both('文件是空的', 'The file is empty'),
  unsupported_type: both('不支持这种文件', 'This kind of file can’t be added'),
  assistant_attachment_type_unsupported: both('不支持这种文件', 'This kind of file can’t be added'),
  assistant_attachment_content_invalid: both('内容与文件类型不符', 'It holds something else than its name says'),
  other_content: both('已损坏，或不是名称所示的文件', 'Damaged, or not the file that its name says'),
  office_encrypted: both('有密码保护：请去掉密码后再添加', 'It has a password: add it without one'),
  duplicate: both('已经添加了', 'Already added'),
  lost: both('请重新添加', 'Add it again'),
  assistant_attachment_upload_expired: both('已过期，请重试', 'Expired: try again'),
  upload_stale: both('已过期，请重试', 'Expired: try again'),
  attachment_file_changed: both('文件已改动，请重试', 'The file has changed: try again'),
  unchecked: both('暂时无法检查，请稍后重新添加', 'It can’t be checked right now: add it again later'),
  unreadable: both('无法读取，请重新添加', 'It can’t be read: add it again'),
  attachment_upload_network: both('连接中断，请重试', 'Connection lost: try again'),
  assistant_attachment_upload_aborted: both('连接中断，请重试', 'Connection lost: try again'),
  attachment_upload_cancelled: both('已停止，请重试', 'Stopped: try again'),
  assistant_attachment_identity_required: both('请先登录', 'Sign in first'),
  assistant_attachment_upload_refused_strict_local: both(
    '此对话的文档不会离开这台电脑',
    'Documents of this chat stay on this computer',
  ),
  device_local_unavailable: both('这台电脑暂时无法读取文档', 'This computer can’t read documents right now'),
  device_local_format_unsupported: both('此处只能添加文档', 'Only documents can be added here'),
  device_local_disabled: both('这台电脑暂时无法读取文档', 'This computer can’t read documents right now'),
  runner_unavailable: both('这台电脑暂时无法读取文档', 'This computer can’t read documents right now'),
  device_local_file_changed: both('文件已改动，请重新添加', 'The file has changed: add it again'),
  device_local_handle_unknown: both('请重新添加', 'Add it again'),
  local_command_limit: both('文档太多：请先移除一些', 'Too many documents: remove some first'),
  device_local_file_missing: both('已不在原处', 'It isn’t there any more'),
  attachment_path_not_user_selected: both('请用“+”添加', 'Add it with “+”'),
  too_broad: both('范围太大：请选择其中的某个文件夹', 'Too broad: choose a folder in it'),
  hidden: both('隐藏的内容', 'Hidden'),
  symlink: both('指向别处的链接', 'Links to other places'),
  dependency_folder: both('依赖和生成的文件', 'Dependencies and build files'),
  too_deep: both('层级太深', 'Too many folders deep'),
  not_regular: both('不是普通文件', 'Not a file'),
  folder_too_many: both('一个文件夹最多放入 20 个文件', 'Up to 20 files of a folder'),
  folder_changed: both('刚刚有改动', 'Changed just now'),
  folder_empty: both('其中没有可添加的文件', 'Nothing in it can be added'),
  folder_unreadable: both('无法读取此文件夹', 'This folder can’t be read'),
  attachment_path_missing: both('已不在原处', 'It isn’t there any more'),
  attachment_path_permission: both('没有读取权限', 'VeskBrell may not read it'),
  pasted_paths_none: both('此处只能添加文档', 'Only documents can be added here'),
  paste_gesture_required: both('请再粘贴一次', 'Paste it once more'),
  attachment_path_outside_project: both(
    '不在此项目的文件夹中：请用“+”添加',
    'Not in this project’s folder: add it with “+”',
  ),
  attachment_path_outside: both('不在个人文件夹中', 'It lies outside your own folders'),
  attachment_path_too_broad: both('范围太大：请选择其中的某个文件夹', 'Too broad: choose a folder in it'),
  not_downloaded: both('尚未下载到这台电脑', 'It isn’t on this computer yet'),
  automation_context: both('自动化运行时不能添加', 'Not while a program is at the controls'),
  sensitive: both('包含凭据或系统数据，不能添加', 'It holds credentials or data of the system'),
  attachment_path_sensitive: both('包含凭据或系统数据，不能添加', 'It holds credentials or data of the system'),
  attachment_upload_unavailable: both('对这台服务器来说太大', 'Too large for this server'),
};

const NOT_UPLOADED = both('没有上传成功，请重试', 'Upload failed: try again');
const NOT_ADDED = both('没有添加，请重试', 'It wasn’t added: try again');

/** Why a document that stays on this computer can't be used: nothing of it was to be uploaded. */
export const documentTrouble = (code: string): Text =>
  troubleText({ code: code.startsWith('runner_') ? 'runner_unavailable' : code }, NOT_ADDED);

/** Why a file can't go along, or didn't arrive. */
export function troubleText({ code, maximum, message }: FileTrouble, otherwise: Text = NOT_UPLOADED): Text {
  if (code === 'too_many') return both(`一条消息最多 ${maximum} 个文件`, `Up to ${maximum} files per message`);
  const isTotal = code === 'total_too_large';
  if (maximum !== undefined && (isTotal || /too_large$/.test(code))) {
    const size = sizeText(maximum);
    if (code === 'pasted_too_large') {
      return both(`超过 ${size}：请用“+”添加`, `Larger than ${size}: add it with “+”`);
    }
    return isTotal
      ? both(`合计超过 ${size}`, `More than ${size} in total`)
      : both(`超过 ${size}`, `Larger than ${size}`);
  }
  // An answer without words brings its code in their place.
  return WORDS[code] ?? (message && message !== code ? message : otherwise);
}

const DOWNLOAD_WORDS: Readonly<Record<string, Text>> = {
  attachment_download_disk_full: both('磁盘已满', 'The disk is full'),
  attachment_download_folder_missing: both('找不到下载文件夹', 'The downloads folder is missing'),
  attachment_download_not_permitted: both('无法写入下载文件夹', 'Can’t write to the downloads folder'),
  attachment_download_name_exhausted: both('同名文件太多', 'Too many files with this name'),
  not_signed_in: both('请先登录', 'Sign in first'),
};

export function downloadTrouble(code = ''): Text {
  if (/_(?:not_found|expired|deleted|tombstoned)$/.test(code)) return attachmentWords.gone;
  return DOWNLOAD_WORDS[code] ?? both('下载失败', 'Download failed');
}

/** Where the content of a chat's documents goes. Nothing is said of what is usual. */
export const handlingWords: Readonly<Record<string, Text | null>> = {
  cloud_device: both(
    '文档在这台电脑上读取，其内容会发送给模型。',
    'Documents are read on this computer. Their content is sent to the model.',
  ),
  excerpts: both(
    '文档在这台电脑上读取，只有摘录会发送给模型。',
    'Documents are read on this computer. Only excerpts are sent to the model.',
  ),
  strict_local: both('此对话的文档不会离开这台电脑。', 'The documents of this chat stay on this computer.'),
  cloud_core: null,
  unavailable: null,
};

export const startWords = {
  files: { zh: '文件', en: 'Files' },
  dropThem: { zh: '也可以拖进来', en: 'Or drop them anywhere' },
} as const;
