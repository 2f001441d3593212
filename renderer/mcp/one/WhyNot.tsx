import type { ReactNode } from 'react';
import { Notice } from '../../design/Notice.tsx';
import { useWords } from '../../words/useWords.ts';
import { connectorsWords } from '../catalog/connectorsWords.ts';

/** By the reasons that are told of a connector. */
const whyWords = {
  program_missing: {
    zh: 'VeskBrell 找不到这个程序。请写出它的完整路径，或先安装它。',
    en: 'VeskBrell doesn’t find this program. Write its whole path, or install it.',
  },
  program_ended: {
    zh: '程序刚启动就结束了。请检查它的命令和设置。',
    en: 'The program ended at once. Check its command and what it needs.',
  },
  program_not_started: { zh: '程序无法启动。', en: 'The program could not be started.' },
  folder_missing: {
    zh: '它要在其中启动的文件夹已经不在了。',
    en: 'The folder that it starts in isn’t there any more.',
  },
  no_answer: { zh: '它没有及时回应。', en: 'It did not answer in time.' },
  connection_refused: { zh: '这个地址没有服务在运行。', en: 'Nothing runs at this address.' },
  address_unknown: { zh: '找不到这个地址。', en: 'This address can’t be found.' },
  http_status: { zh: '这个地址拒绝了请求。', en: 'The address refuses to answer.' },
  no_connector: { zh: '这个地址上没有连接器。', en: 'What answers at this address isn’t a connector.' },
  computer_away: { zh: '它所在的电脑不在线。', en: 'The computer on which it runs can’t be reached.' },
} as const; // assumed

export interface WhyNotProps {
  of: { status: string; reason: string | null; httpStatus: number | null };
  action?: ReactNode;
  /** In the place of the reason. */
  children?: ReactNode;
}

/** Why a connector can't be used. A reason without words shows as its code. */
export function WhyNot({ of: { status, reason, httpStatus }, action, children }: WhyNotProps) {
  const t = useWords(whyWords);
  const common = useWords(connectorsWords);
  const known = reason !== null && Object.hasOwn(whyWords, reason) ? t[reason as keyof typeof whyWords] : null;
  const code = httpStatus === null ? (known ? null : (reason ?? status)) : `HTTP ${httpStatus}`;
  return (
    <Notice kind="warning" code={code} action={action}>
      {(children || known) ?? common.noAnswer}
    </Notice>
  );
}
