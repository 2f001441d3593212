import { useEffect } from 'react';
import type { ViewPlacement } from '../../window-contract/requests/views/views.ts';
import { GlobeIcon } from '../design/icons.tsx';
import { hasRunner } from '../page/hasRunner.ts';
import type { ViewProps } from '../page/slots.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './BrowserBody.css';
import { BrowserKeys } from './BrowserKeys.tsx';
import { BrowserNotices } from './BrowserNotices.tsx';
import { activeTab, BROWSER, browser, readBrowser } from './browserStore.ts';
import { browserWords } from './browserWords.ts';
import { RemoteChoice } from './elsewhere/RemoteChoice.tsx';

/** No picture of a page comes back: what it shows is the person's. */
async function place({ bounds, isShown, isObscured }: ViewPlacement) {
  await ask(api.inAppBrowser.setObscured(isObscured));
  const isPlaced = await ask(api.inAppBrowser.setBounds(isShown ? bounds : null));
  return { success: isPlaced === true };
}

export function BrowserBody({ chat }: ViewProps) {
  const t = useWords(browserWords);
  const tab = useStore(browser, activeTab);
  useEffect(() => void readBrowser(), []);
  return (
    <BrowserKeys className="BrowserBody">
      {tab && <BrowserNotices tab={tab} />}
      {tab?.url ? (
        <div className="BrowserBody-page">
          <ViewPlace id={BROWSER} place={place} />
        </div>
      ) : (
        <div className="BrowserBody-start">
          <GlobeIcon size={28} />
          <b>{t.start}</b>
          {hasRunner && <p>{t.startAbout}</p>}
          <RemoteChoice chat={chat} />
        </div>
      )}
    </BrowserKeys>
  );
}
