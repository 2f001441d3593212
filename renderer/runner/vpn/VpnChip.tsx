import { useEffect } from 'react';
import { every, systemClock } from '../../../shared/clock.ts';
import { ShieldIcon } from '../../design/icons.tsx';
import { QuietName } from '../../design/QuietName.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';

const LOOK_EVERY_MS = 60_000;

const vpnWords = {
  connected: { zh: (names: string) => `已连接 VPN：${names}`, en: (names: string) => `Connected by VPN: ${names}` },
} as const;

/** Through which VPN this computer is connected while the person writes. */
export function VpnChip() {
  const t = useWords(vpnWords);
  const { answer, again } = useAnswer(() => api.localRunner.vpnStatus());
  useEffect(() => {
    const stop = every(systemClock, LOOK_EVERY_MS, () => void (document.visibilityState === 'visible' && again()));
    addEventListener('focus', again);
    return () => {
      stop();
      removeEventListener('focus', again);
    };
  }, [again]);
  const names = answer?.connected.map(({ name }) => name) ?? [];
  if (names.length === 0) return null;
  return (
    <QuietName icon={ShieldIcon} about={t.connected(names.join(', '))}>
      <span>{names[0]}</span>
      {names.length > 1 && <small>+{names.length - 1}</small>}
    </QuietName>
  );
}
