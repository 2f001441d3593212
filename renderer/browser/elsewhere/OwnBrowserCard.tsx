import type { BrowserExtensionHost } from '../../../core-adapter/run-step-facts/browser/browserExtensionFacts.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { isRefusal } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { settings } from '../../state/stores.ts';
import { type Spoken, useWords } from '../../words/useWords.ts';
import { extensionHosts, pairExtension } from './asking.ts';
import { barWords } from './barWords.ts';
import './Elsewhere.css';
import { elsewhereWords } from './elsewhereWords.ts';
import { OWN_BROWSER } from './kinds.ts';

const LOOK_EVERY_MS = 3_000;
const FAMILIES: Partial<Record<BrowserExtensionHost['browser'], string>> = {
  chrome: 'Chrome',
  edge: 'Edge',
  brave: 'Brave',
  firefox: 'Firefox',
  safari: 'Safari',
};

function aboutOf(host: BrowserExtensionHost, isSelected: boolean, t: Spoken<typeof elsewhereWords>) {
  const { browser, extensionVersion, state, sitePermission, activity } = host;
  const name = [FAMILIES[browser], extensionVersion].filter(Boolean).join(' ');
  const page = activity.runId === null ? null : (activity.title ?? activity.url);
  const doing = activity.awaitingConfirmation ? t.waitsIn : activity.takenOver ? t.youIn : t.worksIn;
  const sites = sitePermission === 'all' ? t.allSites : t.perSite;
  return [name, t[state], isSelected && t.inUse, page ? doing(page) : sites].filter(Boolean).join(' · ');
}

/** The person's own browsers, as far as our extension is in them, and how one more is connected. */
export function OwnBrowserCard() {
  const t = useWords(elsewhereWords);
  const browser = useWords(barWords);
  const language = useStore(settings, held => held.language);
  const hosts = useAnswer(extensionHosts);
  const known = hosts.answer?.hosts.map(({ hostId }) => hostId) ?? [];
  const pairing = useAction(async () => {
    const code = await pairExtension();
    return isRefusal(code) ? code : { ...code, before: known };
  });
  const code = pairing.answer;
  // It serves once: with the browser that it has connected it is over.
  const isUsed = code !== null && known.some(hostId => !code.before.includes(hostId));
  const isOpen = code !== null && !isUsed && Date.parse(code.expiresAt) > Date.now();
  // The extension is connected elsewhere, and what it does changes.
  useLookAgain(hosts, isOpen || Boolean(hosts.answer?.hosts.some(one => one.activity.runId !== null)), LOOK_EVERY_MS);
  if (hosts.refusal?.status === 404) return null;
  const until = (at: string) => new Date(at).toLocaleTimeString(language, { timeStyle: 'short' });
  return (
    <Card title={browser.ownBrowser} about={t.ownAbout}>
      <Answered of={hosts} lines={1}>
        {({ hosts: list, selectedHostId }) => (
          <>
            {list.map(host => (
              <CardRow key={host.hostId} label={host.label} about={aboutOf(host, host.hostId === selectedHostId, t)}>
                {host.activity.runId !== null && (
                  <Button size="small" onClick={() => openView(OWN_BROWSER, host.hostId)}>
                    {t.look}
                  </Button>
                )}
              </CardRow>
            ))}
            {code && isOpen ? (
              <CardRow label={t.typeCode} about={t.codeHolds(until(code.expiresAt), code.coreOrigin)}>
                <code className="OwnBrowser-code">{code.code}</code>
              </CardRow>
            ) : (
              <CardRow label={list.length > 0 ? t.connectAnother : t.connect}>
                <Button busy={pairing.isBusy} onClick={() => void pairing.run()}>
                  {t.getCode}
                </Button>
              </CardRow>
            )}
          </>
        )}
      </Answered>
      <Refused refusal={pairing.refusal}>{t.notDone}</Refused>
    </Card>
  );
}
