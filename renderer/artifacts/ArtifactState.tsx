import { assistantArtifactPreviewNotReadyReasonText } from '../../core-adapter/artifacts/assistantArtifactPreviewTransport.ts';
import type { IWorkFamily } from '../../core-contracts/artifacts/nativeDocument.ts';
import type { ArtifactVersionRef } from '../../window-contract/requests/artifactNative.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { useAnswer, useLookAgain } from '../page/useAnswer.ts';
import { api, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';
import { shelf } from './shelf.ts';

const LOOK_EVERY_MS = 5_000;
/** These pass by themselves. */
const PREPARED: readonly string[] = ['converting', 'raster_conversion_not_started'];

/** Why something can't be shown as it should, and what can be done about that. */
export function ArtifactState({ chat, artifact }: { chat: string; artifact: ArtifactVersionRef }) {
  const t = useWords(artifactWords);
  const say = useText();
  const { artifactId, artifactVersionId } = artifact;
  const version = { artifactId, artifactVersionId };
  const asked = useAnswer(() => part(api.conversation.artifactCondition(chat, version), it => it.condition));
  const repairing = useAction(
    async () => {
      const told = await part(api.conversation.repairArtifact(chat, version), it => it.condition);
      if (!isRefusal(told)) asked.again();
      return told;
    },
    async () => {
      const now = await asked.again();
      return now && (now.isRepairing || !now.isBroken) && now;
    },
  );
  const condition = asked.answer;
  const isUnderWay = condition !== null && (condition.isRepairing || PREPARED.includes(condition.notReady ?? ''));
  useLookAgain(asked, isUnderWay, LOOK_EVERY_MS);
  if (!condition) return null;
  const { isBroken, isRepairing, notReady } = condition;
  if (isRepairing) return <Notice>{t.repairing}</Notice>;
  if (isBroken) {
    const repair = (
      <Button size="small" busy={repairing.isBusy || asked.isAsking} onClick={() => void repairing.run()}>
        {t.repair}
      </Button>
    );
    return (
      <>
        <Notice kind="warning" action={repair}>
          {t.broken}
        </Notice>
        <Refused refusal={repairing.refusal}>{t.notRepaired}</Refused>
      </>
    );
  }
  if (condition.converted !== null) return <Converted chat={chat} version={version} family={condition.converted} />;
  if (notReady === null) return null;
  const words = assistantArtifactPreviewNotReadyReasonText(notReady);
  return <Notice>{words ? say(words) : t.converting}</Notice>;
}

const FOR_OTHERS = { pages: 'saveWord', keynote: 'savePowerPoint', numbers: 'saveExcel' } as const;
const TROUBLES = {
  disk_full: 'diskFull',
  not_writable: 'notWritable',
  file_in_use: 'fileInUse',
  folder_gone: 'folderGone',
} as const;

/** What only a Mac opens, as files that others open. */
function Converted({ chat, version, family }: { chat: string; version: ArtifactVersionRef; family: IWorkFamily }) {
  const t = useWords(artifactWords);
  const saving = useAction((role: 'preview' | 'companion') => api.conversation.saveConverted(chat, version, role));
  const trouble = TROUBLES[saving.refusal?.code as keyof typeof TROUBLES];
  const savedTo = saving.answer?.savedTo;
  const button = (words: string, role: 'preview' | 'companion') => (
    <Button size="small" busy={saving.isBusy} onClick={() => void saving.run(role)}>
      {words}
    </Button>
  );
  return (
    <>
      <div className="ArtifactView-buttons">
        {button(t.savePdf, 'preview')}
        {button(t[FOR_OTHERS[family]], 'companion')}
      </div>
      {savedTo && <p>{t.savedIn(savedTo)}</p>}
      <Refused refusal={saving.refusal}>{trouble ? t[trouble] : t.notSaved}</Refused>
    </>
  );
}

/** Where Core knows that it went, beside what lies here. */
export function SavedElsewhere({ artifact }: { artifact: ArtifactVersionRef }) {
  const t = useWords(artifactWords);
  const { artifactId, artifactVersionId } = artifact;
  const { answer } = useAnswer(() =>
    part(api.artifactNative.deliveries({ artifactId, artifactVersionId }), it => it.value),
  );
  const results = useStore(shelf, held => held.results);
  const here = new Set(results?.filter(one => one.isThere).map(one => one.displayPath));
  const paths = new Set(answer?.map(one => one.path).filter(path => path !== '' && !here.has(path)));
  return [...paths].slice(0, 3).map(path => <p key={path}>{t.savedElsewhere(path)}</p>);
}
