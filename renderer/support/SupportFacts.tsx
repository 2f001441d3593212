import { useEffect, useState } from 'react';
import type { SystemInfo } from '../../window-contract/requests/window.ts';
import { api, ask, isRefusal } from '../bridge.ts';
import { Button } from '../design/Button.tsx';
import { CheckIcon, CopyIcon } from '../design/icons.tsx';
import { commonWords } from '../words/common.ts';
import { supportWords } from '../words/support.ts';
import { useWords } from '../words/useWords.ts';
import './SupportFacts.css';

const SYSTEMS: Readonly<Record<string, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

interface Computer {
  system: SystemInfo | null;
  deviceId: string | null;
}

/** What support asks for first, ready to be sent to them. */
export function SupportFacts() {
  const t = useWords(supportWords);
  const common = useWords(commonWords);
  const [{ system, deviceId }, setComputer] = useState<Computer>({ system: null, deviceId: null });
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    let isHere = true;
    Promise.all([ask(api.system.getInfo()), ask(api.identity.get())]).then(([info, identity]) => {
      if (!isHere) return;
      setComputer({
        system: isRefusal(info) ? null : info,
        deviceId: isRefusal(identity) ? null : identity.deviceId,
      });
    });
    return () => {
      isHere = false;
    };
  }, []);

  const os = SYSTEMS[api.platform] ?? api.platform;
  const facts: [label: string, value: string][] = [
    [t.version, `${api.appName} ${api.version}`],
    [t.system, [os, system?.osVersion, `(${api.arch})`].filter(Boolean).join(' ')],
    [t.device, deviceId ?? '–'],
  ];
  const copy = async () => {
    await navigator.clipboard.writeText(facts.map(([label, value]) => `${label}: ${value}`).join('\n'));
    setCopied(true);
  };
  return (
    <div className="SupportFacts">
      <p>{t.about}</p>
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
    </div>
  );
}
