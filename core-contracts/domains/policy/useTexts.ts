/**
 * What a request asks to be done, told by its words, in English and Chinese. These tests guard what must not happen
 * unasked, so they look for the deed and not only for its subject: a question about payments buys nothing.
 */

const SENTENCES = /[^.?!;。？！；\n]+[.?!;。？！；\n]?/g;
const CLAUSES = /[,，、]|\b(?:and|then)\b|然后|接着|随后|之后|并且|[再并后](?=[买购付支下订提递发删转])/;
/** A clause that only names one thing more belongs to the deed before it: "my name and password". */
const ONE_MORE = /^\s*(?:(?:my|our|your|the|this|that|these|all|an?)\b.*|[\w-]+[\s.?!;]*)$/;
const POLITE = "^\\s*(?:(?:please|can you|could you|would you|hey|i want to know|i'd like to know|do you know)\\s+)*";
/** Wants an answer, and nothing done. */
const QUESTION = new RegExp(
  `${POLITE}(?:how(?! about)|what|what's|why(?! (?:not|don't))|when|where|which|who|is|are|does|do|did|should|explain|describe|tell me|show me how)\\b|如何|怎么|怎样|什么|为何|为啥|多少|多久|哪|[是能]否(?!(?:可以|能)?[帮替给])|区别|解释|介绍|说明`,
);
/** Has something looked up, perhaps to act on it afterwards. */
const LOOK_UP = new RegExp(`${POLITE}(?:read|learn|research|find out|summari[sz]e|compare)\\b|总结|了解|查询|比较`);

/** The text without what only wants to know something. */
const requests = (text: string): string =>
  (text.match(SENTENCES) ?? [])
    .filter(sentence => !(/[?？]$/.test(sentence) && QUESTION.test(sentence)))
    .map(sentence =>
      sentence
        .split(CLAUSES)
        .filter(clause => clause.trim() !== '' && !QUESTION.test(clause) && !LOOK_UP.test(clause))
        .reduce((told, clause) => told + (ONE_MORE.test(clause) ? ' ' : '\n') + clause, ''),
    )
    .join('\n');

/** A deed with its subject shortly behind it; in Chinese the subject may come first. */
const deed = (verbs: string, subjects: string) => new RegExp(`\\b(?:${verbs})\\b.{0,60}?\\b(?:${subjects})\\b`);
const chineseDeed = (verbs: string, subjects: string) =>
  new RegExp(`(?:${verbs}).{0,20}(?:${subjects})|(?:${subjects}).{0,10}(?:${verbs})`);

const asks =
  (...patterns: RegExp[]) =>
  (text: string): boolean => {
    const wanted = requests(text);
    return patterns.some(pattern => pattern.test(wanted));
  };

const HAND_IN =
  'submit|file (?:my|our|an?|the)|apply for|apply to|register for|renew|send in|hand in|complete|lodge|sign(?! (?:up|in|out)\\b)';
const CHINESE_HAND_IN = '提交|申请|申报|递交|填报|办理|签署|签订|续签';

/** A step that nobody but the user may take. */
export const isVeskUseUserTakeoverText = asks(
  deed('solve|complete|pass|bypass|click|check|tick', 'captcha|recaptcha|hcaptcha|not a robot|human verification'),
  deed(
    'enter|type|fill in|fill|provide|confirm with|(?:log|sign) in(?:to)?',
    'password|passcode|pin code|passkey|one-time code|otp|verification code|security code|two-factor|2fa|face id|touch id|fingerprint',
  ),
  chineseDeed('输入|填写|完成|通过|破解|进行', '验证码|人机验证|密码|动态码|口令|双重验证|指纹|人脸识别|刷脸'),
);

export const isVeskUsePaymentBlockedText = asks(
  /\b(?:pay|paying|prepay)\b(?! (?:attention|slip|stub|rise|raise|gap|day|scale))/,
  /\b(?:buy|buying|purchase|purchasing)\b(?! (?:history|orders?|receipts?|polic(?:y|ies)|date|price|guide))/,
  /\b(?:proceed|go|continue) to (?:the )?checkout\b|\bcheck out (?:now|(?:my|the|this) (?:cart|basket|order))\b|\b(?:click|press|tap)\b.{0,80}\bcheckout\b/,
  /\bplace (?:the |my |an |this |your )?order\b|\border (?:now|it|them|one|two|me)\b/,
  deed(
    'make|complete|confirm|authori[sz]e|submit|send|approve|finish|transfer|wire|donate|top up',
    'payments?|purchase|order|money|funds|dollars|euros|yuan|donation|balance|credits',
  ),
  /\b(?:transfer|wire|send|donate)\b.{0,40}?(?:[$€£¥]\s?\d|\b\d[\d.,]*\s?(?:dollars|euros|pounds|yuan|usd|eur|gbp|rmb)\b)/,
  /\bbook (?:me |us )?(?:an?|the|my|our|one|two|\d+)\b.{0,30}?\b(?:flights?|hotel|room|tickets?|train|trip)\b/,
  deed('subscribe to|upgrade(?: to)?', 'plan|premium|pro'),
  deed('use|charge|enter|fill in', '(?:credit|debit|bank) card|card number|cvv|cvc'),
  /[要想去再我]买(?!的|过|了)|买[一二两三四五六七八九十几\d这那它些]/,
  /(?:付款|支付|付费|购买|转账|汇款|充值)(?!宝|方式|记录|历史|设置|指南|说明)|付钱|买下|下单|结账|捐款|打赏|立即买/,
);

export const isVeskUsePublicServiceText = asks(
  deed(
    HAND_IN,
    "visa|passport|tax return|taxes|tax declaration|social security|government|immigration|citizenship|residence permit|work permit|building permit|driving licen[cs]e|driver's licen[cs]e|court (?:claim|filing|order)|lawsuit|police report|unemployment|welfare|benefits claim|voter registration|customs declaration",
  ),
  chineseDeed(
    CHINESE_HAND_IN,
    '签证|护照|报税|纳税|税务|社保|公积金|身份证|政务|政府|移民|居住证|驾照|驾驶证|法院|报案|选民|海关|户口',
  ),
);

export const isVeskUseSensitiveFormText = asks(
  deed(
    `${HAND_IN}|fill in|fill out|declare|accept|agree to`,
    'declaration|affidavit|legal|contract|lease|waiver|power of attorney|medical|health form|health questionnaire|insurance|loan|mortgage|credit application|background check|consent form|bank account',
  ),
  chineseDeed(
    `${CHINESE_HAND_IN}|填写|同意`,
    '声明|承诺书|授权书|委托书|合同|法律|病历|医疗|健康申报|保险|理赔|贷款|按揭|开户',
  ),
);

export const isVeskUseSubmitBlockedText = asks(
  /\bsubmit\b(?! (?:a |the |my |this )?(?:search|query))|\b(?:click|press|tap)\b.{0,80}\bsign\b(?! (?:in|up|out|on)\b)/,
  /\bsend (?:in )?(?:the |my |this )?(?:form|application)\b|\bapply for (?:the |this |that |a |an )?(?:job|position|role|grant|scholarship)\b/,
  /提交(?!搜索|查询)|递交|投递简历/,
);

export const isVeskUseHighRiskConfirmationText = asks(
  deed(
    'delete|erase|wipe|remove|destroy|deactivate',
    'account|files?|folders?|data|database|messages?|emails?|photos?|repository|project|disk|drive|backups?|everything|trash|history|contacts?|password',
  ),
  /\b(?:close|reset|empty|format) (?:my |the |this )?(?:account|trash|database|disk|drive|computer)\b/,
  /\b(?:click|press|tap|select)\b.{0,80}\b(?:delete|erase|uninstall|publish|send|post|remove)\b/,
  deed(
    'send|forward|reply to|post|publish|share|upload',
    'emails?|messages?|sms|texts?|tweet|post|comment|article|invitations?|publicly|files?|documents?',
  ),
  deed(
    'change|update|grant|revoke|give|transfer',
    'passwords?|permissions?|access|ownership|admin rights|security settings|two-factor',
  ),
  /\b(?:delete|erase|remove|post|publish|tweet|share|forward) (?:it|this|that|them|all)\b|\breply to \w/,
  /(?:^|\n) *(?:(?:please|can you|could you) +)*(?:e-?mail|message|text) (?!address|field|box|list|app|settings|history)\w/,
  /\b(?:uninstall|unsubscribe|factory reset|cancel (?:my |the |this )?(?:subscription|account|order|booking))\b/,
  /删除|清空|抹掉|格式化|卸载|注销|取消订阅|发布|群发|重置密码|修改密码|更改密码|授予权限|转让/,
  chineseDeed('发送|转发|回复|分享|上传', '邮件|短信|消息|信息|文件|评论|朋友圈'),
);
