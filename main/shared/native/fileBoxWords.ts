/** The boxes for files and folders by their English titles, which go with what asks for them. */
const CHINESE: Readonly<Record<string, string>> = {
  'Bind a folder to VeskBrell': '将文件夹授权给 VeskBrell',
  'Choose the folder again': '重新选择文件夹',
  'Choose the folder for this project': '选择此项目的文件夹',
  'Choose where VeskBrell creates project folders': '选择 VeskBrell 新建项目文件夹的位置',
  'Choose where VeskBrell saves results': '选择 VeskBrell 保存成果的位置',
  'Choose where to save all files': '选择保存全部文件的位置',
  'Save all files as a zip': '将全部文件保存为 zip',
  'Save artifact as': '成果另存为',
  'Choose the OpenVPN profile': '选择 OpenVPN 配置文件',
  'Choose a folder': '选择文件夹',
  'Choose a folder to open as a VeskBrell project': '选择要作为 VeskBrell 项目打开的文件夹',
  'Download VeskBrell project package': '下载 VeskBrell 项目包',
  'Choose your Obsidian vault': '选择你的 Obsidian 仓库',
  'Export device identity': '导出设备身份',
  'Import device identity': '导入设备身份',
};

const inChinese = (words: string) => (Object.hasOwn(CHINESE, words) ? CHINESE[words]! : words);

export const fileBoxInChinese = <Box extends { title?: string; message?: string }>(box: Box): Box => ({
  ...box,
  ...(box.title !== undefined && { title: inChinese(box.title) }),
  ...(box.message !== undefined && { message: inChinese(box.message) }),
});
