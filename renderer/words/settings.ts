export const settingsWords = {
  settings: { zh: '设置', en: 'Settings' },
  appearance: { zh: '外观', en: 'Appearance' },
  language: { zh: '语言', en: 'Language' },
  theme: { zh: '主题', en: 'Theme' },
  system: { zh: '跟随系统', en: 'As the system' },
  light: { zh: '浅色', en: 'Light' },
  dark: { zh: '深色', en: 'Dark' },
} as const;
