import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { isRecord, own } from '../../shared/reading/read.ts';
import { Button } from '../design/Button.tsx';
import { Card, CardRow } from '../design/Card.tsx';
import { Select } from '../design/Select.tsx';
import { TextField } from '../design/TextField.tsx';
import { Answered, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { desktopWords } from './desktopWords.ts';
import { canUseApps, grant } from './grant.ts';
import './TryComputer.css';

const { computer } = api;
const end = (sessionId: string) => void ask(computer['stop-session'](sessionId));

/** Nothing can be tried that the assistant may not do; taken back, it ends here as well. */
export const TryComputer = () => {
  const isAllowed = useStore(grant, ({ feature, grant: held }) => feature === 'on' && held?.state === 'granted');
  return canUseApps && isAllowed && <Session />;
};

/** The person sees the screen as the assistant does, and tries what it could do there. */
function Session() {
  const t = useWords(desktopWords);
  const [sessionId, setSession] = useState<string | null>(null);
  const isThere = useRef(true);
  const starting = useAction(() => computer['start-session']({ purpose: t.tryIt }));

  useEffect(() => {
    isThere.current = true;
    return () => {
      isThere.current = false;
    };
  }, []);
  useEffect(() => {
    if (sessionId === null) return;
    const stopHearing = api.on('computer:event', event => {
      if (!isRecord(event) || own(event, 'sessionId') !== sessionId) return;
      if (own(event, 'kind') === 'session-stopped') setSession(null);
    });
    return () => {
      stopHearing();
      end(sessionId);
    };
  }, [sessionId]);

  async function start() {
    const begun = await starting.run();
    if (!begun) return;
    // The system's question may be answered after the person has left the page.
    if (isThere.current) setSession(begun.sessionId);
    else end(begun.sessionId);
  }
  const isDeclined = starting.refusal?.code === 'computer_session_cancelled';
  return (
    <Card title={t.tryIt} about={t.tryAbout}>
      <CardRow label={sessionId === null ? t.tryStart : t.tryRuns}>
        {sessionId === null ? (
          <Button busy={starting.isBusy} onClick={() => void start()}>
            {t.start}
          </Button>
        ) : (
          <Button onClick={() => setSession(null)}>{t.end}</Button>
        )}
      </CardRow>
      <Refused refusal={isDeclined ? null : starting.refusal}>{t.notStarted}</Refused>
      {sessionId !== null && <Screen key={sessionId} />}
    </Card>
  );
}

/** How long a program may take to show what a click did. */
const SHOWN_AFTER_MS = 500;
const SCROLLED = 300;

function Screen() {
  const t = useWords(desktopWords);
  const frame = useAnswer(() => computer['capture-frame']());
  const windows = useAnswer(() => computer['list-windows']());
  const [text, setText] = useState('');
  const acting = useAction(async (act: () => ReturnType<typeof computer.click>) => {
    const done = await act();
    await new Promise(resolve => setTimeout(resolve, SHOWN_AFTER_MS));
    frame.again();
    return 'ok' in done && !done.ok ? { success: false as const } : done;
  });
  const listed = windows.answer?.windows ?? [];
  return (
    <>
      <Answered of={frame} lines={8}>
        {({ image, width, height }) => {
          const click = ({ nativeEvent, currentTarget, detail }: MouseEvent<HTMLElement>) => {
            // A key names no place.
            if (detail === 0) return;
            const { offsetX, offsetY } = nativeEvent;
            const x = Math.round((offsetX / currentTarget.clientWidth) * width);
            const y = Math.round((offsetY / currentTarget.clientHeight) * height);
            void acting.run(() => computer.click({ x, y }));
          };
          const scroll = (deltaY: number) => () =>
            void acting.run(() => computer.scroll({ x: width / 2, y: height / 2, deltaX: 0, deltaY }));
          return (
            <>
              <button type="button" className="TryComputer-screen" aria-label={t.screen} onClick={click}>
                <img src={image} alt="" draggable={false} />
              </button>
              <div className="TryComputer-acts">
                <Button size="small" busy={frame.isAsking} onClick={frame.again}>
                  {t.lookAgain}
                </Button>
                <Button size="small" disabled={acting.isBusy} onClick={scroll(SCROLLED)}>
                  {t.scrollDown}
                </Button>
                <Button size="small" disabled={acting.isBusy} onClick={scroll(-SCROLLED)}>
                  {t.scrollUp}
                </Button>
              </div>
            </>
          );
        }}
      </Answered>
      <Refused refusal={acting.refusal}>{t.notTried}</Refused>
      {listed.length > 0 && (
        <CardRow label={t.toFront}>
          <Select
            label={t.toFront}
            value={String(listed.find(({ frontmost }) => frontmost)?.windowId ?? listed[0]!.windowId)}
            options={listed.map(({ windowId, title, appName }) => ({
              value: String(windowId),
              label: title || appName || String(windowId),
            }))}
            onValue={id =>
              void acting.run(() => computer['focus-window']({ windowId: Number(id) })).then(windows.again)
            }
          />
        </CardRow>
      )}
      <CardRow
        label={t.typeText}
        about={<TextField label={t.typeText} hideLabel maxLength={4_000} value={text} onValue={setText} />}
      >
        <Button
          size="small"
          disabled={text === '' || acting.isBusy}
          onClick={() => void acting.run(() => computer['type-text']({ text }))}
        >
          {t.type}
        </Button>
        <Button
          size="small"
          disabled={acting.isBusy}
          onClick={() => void acting.run(() => computer['press-key']({ key: 'return' }))}
        >
          {t.pressEnter}
        </Button>
      </CardRow>
    </>
  );
}
