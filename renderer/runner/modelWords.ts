export const modelWords = {
  title: { zh: '本机模型', en: 'Model on this computer' },
  about: { zh: '用于内容从不离开电脑的文件夹', en: 'For folders that never leave it' },
  explained: {
    zh: '用于设为“严格本地”的文件夹：内容只交给这个模型，不离开这台电脑。',
    en: 'For folders that are set to stay local: only this model sees them, and nothing leaves this computer.',
  },
  none: { zh: '未设置', en: 'None' },
  endpoint: { zh: '地址', en: 'Address' },
  model: { zh: '模型名称', en: 'Name of the model' },
  save: { zh: '保存', en: 'Save' },
  saved: { zh: '已保存。', en: 'Saved.' },
  savedForNextStart: {
    zh: '已保存，执行器重新启动后生效。',
    en: 'Saved. It takes effect when the Local Runner starts again.',
  },
  notUsable: {
    zh: '执行器的设置文件无法使用，因此没有保存。',
    en: 'The settings file of the Local Runner can’t be used, so this wasn’t saved.',
  },
} as const;

/** By code. */
export const modelProblems = {
  local_model_endpoint_invalid: { zh: '请输入完整的地址。', en: 'Please enter a complete address.' },
  local_model_endpoint_not_http: { zh: '地址要以 http:// 开头。', en: 'The address must start with http://.' },
  local_model_endpoint_not_loopback: {
    zh: '模型必须在这台电脑上，例如 http://127.0.0.1:11434。',
    en: 'The model must be on this computer, for example http://127.0.0.1:11434.',
  },
  local_model_name_invalid: { zh: '请输入模型的名称。', en: 'Please enter the name of the model.' },
} as const;
