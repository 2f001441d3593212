import { PointerIcon } from '../design/icons.tsx';
import { Row } from '../design/Rows.tsx';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { desktopWords } from './desktopWords.ts';
import { canUseApps, grant } from './grant.ts';

/** Whether VeskBrell may use this computer, in a line; what can be changed about it stands with the permissions. */
export function AppsRow() {
  const t = useWords(desktopWords);
  const { feature, grant: held } = useStore(grant, status => status);
  // Core does not offer it.
  if (feature === 'off') return null;
  const isAllowed = held?.state === 'granted';
  return (
    <Row
      icon={PointerIcon}
      title={canUseApps ? t.appsAndScreen : t.screenAndClipboard}
      about={isAllowed && !held.sensitiveStepsAsk ? t.asksNever : isAllowed ? t.asksSensitive : t.asksFirst}
      end={held && (isAllowed ? t.isAllowed : t.isNotAllowed)}
      leads
      onPress={() => route.openSettings('permissions')}
    />
  );
}
