import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { UiSandbox } from '../../../core-adapter/ui-components/sandbox.ts';
import {
  readUiWidgetFrameMessage,
  type UiWidgetMessage,
} from '../../../core-adapter/ui-components/widgets/widgetProtocol.ts';
import {
  readUiSandboxStateMessage,
  uiSandboxStateResult,
} from '../../../core-adapter/ui-components/widgets/widgetState.ts';
import { UI_WIDGET_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import { asSeen } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { Skeleton } from '../../design/Skeleton.tsx';
import { useLivesOn } from '../../page/livesOn.tsx';
import { api, ask } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { useAbout, useSendWords } from './parts/about.tsx';
import { createBusyLimit } from './parts/busyLimit.ts';
import { componentWords } from './parts/componentWords.ts';
import { DrawLater } from './parts/DrawLater.tsx';
import { Fallback } from './parts/Fallback.tsx';
import { holdFocus } from './parts/heldFocus.ts';
import { SendNote } from './parts/SendNote.tsx';
import { type Colours, useColours } from './parts/useColours.ts';
import { createWidgetStates } from './parts/widgetStates.ts';
import { widgetTheme } from './parts/widgetTheme.ts';

const HEIGHT = 320;
/** Higher content is scrolled inside its frame. One that grows with its content has all of it in sight, within reason. */
const MOST_HEIGHT = { fixed: 900, auto: 4_000 } as const;

export interface WidgetProps {
  sandbox: UiSandbox;
  title: string | null;
  fallbackText: string;
}

/**
 * Code that the model wrote, in a frame with an origin of its own. It reaches neither the page nor the network, and what it
 * asks for happens only when the person wants it.
 */
export function Widget({ sandbox, title, fallbackText }: WidgetProps) {
  const t = useWords(componentWords);
  const { artifactId, artifactVersionId, autoHeight, contentHeight = HEIGHT } = sandbox;
  const height = Math.min(contentHeight, MOST_HEIGHT[autoHeight ? 'auto' : 'fixed']);
  const { componentId } = useAbout();
  const [address, setAddress] = useState<string | 'away' | 'busy' | null>(null);
  const [tries, setTries] = useState(0);
  const isShown = address !== null && address !== 'away' && address !== 'busy';
  useLivesOn(isShown);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each try asks anew.
  useEffect(() => {
    let mounted: string | null = null;
    let isHere = true;
    const leave = () => mounted && void ask(api.localArtifact.unmountSandbox(mounted));
    void ask(api.localArtifact.mountSandbox({ artifactId, artifactVersionId, componentId })).then(answer => {
      mounted = 'url' in answer ? answer.url : null;
      if (isHere) setAddress(mounted ?? 'away');
      else leave();
    });
    return () => {
      isHere = false;
      leave();
    };
  }, [artifactId, artifactVersionId, componentId, tries]);

  if (address === null) return <Skeleton height={height} />;
  if (!isShown) {
    const again = () => {
      setAddress(null);
      setTries(tries + 1);
    };
    return (
      <>
        <Fallback text={fallbackText} />
        <DrawLater why={address === 'busy' ? 'widgetBusy' : 'widgetAway'} again={again} />
      </>
    );
  }
  return (
    <Frame address={address} height={height} title={title ?? t.component} whenTooBusy={() => setAddress('busy')} />
  );
}

interface FrameProps {
  address: string;
  height: number;
  title: string;
  whenTooBusy: () => void;
}

function Frame({ address, height, title, whenTooBusy }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const { runId, componentId } = useAbout();
  const colours = useColours();
  const [asked, setAsked] = useState<UiWidgetMessage | null>(null);

  const tell = (message: object) => {
    // The frame's origin has no name that could be given here; nothing secret is ever said.
    frame.current?.contentWindow?.postMessage(message, '*');
  };
  const tooBusy = useEffectEvent(whenTooBusy);
  const showTheme = (now: Colours) => tell(widgetTheme(componentId, now));
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of the colours is news.
  useEffect(() => showTheme(colours), [colours]);

  useEffect(() => holdFocus(() => frame.current, tooBusy), []);
  useEffect(() => {
    let promptAt = Number.NEGATIVE_INFINITY;
    const states = createWidgetStates(runId, componentId);
    const answer = (message: object) => frame.current?.contentWindow?.postMessage(message, '*');
    const read = (data: unknown) => {
      const request = readUiSandboxStateMessage(data, componentId);
      if (request) {
        const work = request.type === 'state.load' ? states.load() : states.save(request.state);
        void work.then(outcome => answer(uiSandboxStateResult(componentId, request.requestId, outcome)));
        return;
      }
      const message = readUiWidgetFrameMessage(data, componentId);
      if (!message) return;
      if (message.kind === 'prompt') {
        if (performance.now() - promptAt < UI_WIDGET_LIMITS.promptIntervalMs) return;
        promptAt = performance.now();
      }
      // What the person is reading is not changed under their hand.
      setAsked(held => held ?? message);
    };
    const isTooMuch = createBusyLimit();
    // A message is unpacked when its data are first looked at, so that of others costs nothing here.
    const hear = (event: MessageEvent) => {
      if (!event.source || event.source !== frame.current?.contentWindow) return;
      if (!isTooMuch(() => read(event.data))) return;
      removeEventListener('message', hear);
      tooBusy();
    };
    addEventListener('message', hear);
    return () => removeEventListener('message', hear);
  }, [runId, componentId]);

  return (
    <>
      <iframe
        ref={frame}
        className="Component-widget"
        src={address}
        title={title}
        height={height}
        sandbox="allow-scripts"
        referrerPolicy="no-referrer"
        onLoad={() => showTheme(colours)}
      />
      {asked && <AskedByWidget message={asked} done={() => setAsked(null)} />}
    </>
  );
}

/** A widget could ask by itself, again and again: the person decides. */
function AskedByWidget({ message, done }: { message: UiWidgetMessage; done: () => void }) {
  const t = useWords(componentWords);
  const { cancel } = useWords(commonWords);
  const { isReady, send } = useSendWords();
  const isLink = message.kind === 'link';
  return (
    <div className="Component-asked" role="status">
      <span>{isLink ? t.widgetLink(message.url) : t.widgetPrompt(asSeen(message.text))}</span>
      <span className="Component-actions">
        {isLink ? (
          <a className="Button" data-size="small" href={message.url} target="_blank" rel="noreferrer" onClick={done}>
            {t.openLink}
          </a>
        ) : (
          <Button
            size="small"
            disabled={!isReady}
            onClick={() => {
              send(message.text);
              done();
            }}
          >
            {t.send}
          </Button>
        )}
        <Button size="small" kind="quiet" onClick={done}>
          {cancel}
        </Button>
        {!isLink && <SendNote isReady={isReady} />}
      </span>
    </div>
  );
}
