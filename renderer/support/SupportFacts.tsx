import { useState } from 'react';
import { SERVICE_DOMAIN } from '../../core-contracts/previews/origins.ts';
import { Button } from '../design/Button.tsx';
import { CheckIcon, CopyIcon } from '../design/icons.tsx';
import { Link } from '../markdown/Link.tsx';
import { Coming } from '../page/Answered.tsx';
import { isComing, useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { commonWords } from '../words/common.ts';
import { supportWords } from '../words/support.ts';
import { useWords } from '../words/useWords.ts';
import './SupportFacts.css';

const SUPPORT_ADDRESS = `support@${SERVICE_DOMAIN}`; // assumed

const SYSTEMS: Readonly<Record<string, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

/** What support asks for first, ready to be sent to them. */
export function SupportFacts() {
  const t = useWords(supportWords);
  const common = useWords(commonWords);
  const system = useAnswer(() => api.system.getInfo());
  const identity = useAnswer(() => api.identity.get());
  const [isCopied, setCopied] = useState(false);

  const os = SYSTEMS[api.platform] ?? api.platform;
  const facts: [label: string, value: string][] = [
    [t.version, `${api.appName} ${api.version}`],
    [t.system, [os, system.answer?.osVersion, `(${api.arch})`].filter(Boolean).join(' ')],
    [t.device, identity.answer?.deviceId ?? '–'],
  ];
  const copy = async () => {
    await navigator.clipboard.writeText(facts.map(([label, value]) => `${label}: ${value}`).join('\n'));
    setCopied(true);
  };
  return (
    <div className="SupportFacts">
      <p>
        {t.about} <Link href={`mailto:${SUPPORT_ADDRESS}`}>{SUPPORT_ADDRESS}</Link>
      </p>
      {isComing(system) || isComing(identity) ? (
        <Coming lines={4} />
      ) : (
        <>
          <dl>
            {facts.map(([label, value]) => (
              <div key={label}>
                <dt>{label}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
          <Button icon={isCopied ? CheckIcon : CopyIcon} onClick={() => void copy()}>
            {isCopied ? common.copied : common.copy}
          </Button>
        </>
      )}
    </div>
  );
}
