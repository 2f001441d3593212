/** What VeskBrell reads for the person beside their notes: texts, files and pages of the web. */
import { useState } from 'react';
import { type KnowledgeSource, readSources } from '../../core-adapter/knowledge/memories.ts';
import { KNOWLEDGE_INLINE_MAX_BYTES } from '../../core-contracts/knowledge/sources.ts';
import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { FormDialog } from '../design/FormDialog.tsx';
import { FileIcon, GlobeIcon, PlusIcon } from '../design/icons.tsx';
import { Menu, MenuItem } from '../design/Menu.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { TextArea } from '../design/TextArea.tsx';
import { TextField } from '../design/TextField.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { doneOnce, newIn, part, useAction } from '../page/answers.ts';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { openView } from '../page/openView.ts';
import { useFields } from '../page/typed/useFields.ts';
import { isAddedApart, useAnswer } from '../page/useAnswer.ts';
import { api, type Refusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { EVERYWHERE, ReachChoice, readReach } from './parts/ReachChoice.tsx';
import { reachWords } from './parts/reachWords.ts';
import { sourceWords } from './sourceWords.ts';
import { wikiWords } from './wiki/wikiWords.ts';

const { knowledgeBase } = api;

async function base64Of(file: File): Promise<string> {
  const url = await new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
  return url.slice(url.indexOf(',') + 1);
}

function pickFile(): Promise<File | null> {
  const input = document.createElement('input');
  input.type = 'file';
  return new Promise(resolve => {
    input.addEventListener('change', () => resolve(input.files?.[0] ?? null));
    input.addEventListener('cancel', () => resolve(null));
    input.click();
  });
}

/** The same for each try with a file, so that a lost answer adds nothing twice. */
const fileKeys = new Map<string, string>();

/** Core may write it out, with a slash at its end. */
const isSameAddress = (one: string, other: string) => URL.parse(one)?.href === URL.parse(other)?.href;

const tooLarge: Refusal = { success: false, code: 'knowledge_source_size_invalid' };

/** Of the default agent, or of a named one. */
export function Sources({ veskId }: { veskId?: string }) {
  const t = useWords(sourceWords);
  const scope = veskId === undefined ? {} : { veskId };
  const asked = useAnswer(() => part(knowledgeBase.sources(scope), readSources), veskId);
  const [open, setOpen] = useState<'url' | 'text' | null>(null);
  const find = (isIt: (one: KnowledgeSource) => boolean) =>
    newIn(asked.answer?.sources, async () => (await asked.again())?.sources ?? null, isIt);
  const adding = useAction(
    async (file: File, idempotencyKey: string) => {
      // Not even read when it can't go.
      if (file.size > KNOWLEDGE_INLINE_MAX_BYTES) return tooLarge;
      const contentBase64 = await base64Of(file);
      const given = { fileName: file.name, contentBase64, ...(file.type && { mediaType: file.type }), idempotencyKey };
      return knowledgeBase.addFile(given, scope);
    },
    // Core may leave out its ending.
    ({ name }) => find(({ kind, title }) => kind !== 'url' && kind !== 'vault' && name.startsWith(title)),
  );
  // This Core keeps none.
  if (!asked.answer && asked.refusal?.status === 404) return null;
  async function addFile() {
    const file = await pickFile();
    if (!file) return;
    const name = [veskId, file.name, file.size, file.lastModified].join(' ');
    const key = fileKeys.get(name) ?? crypto.randomUUID();
    fileKeys.set(name, key);
    if (!(await adding.run(file, key))) return;
    fileKeys.delete(name);
    asked.again();
  }
  // Folders of notes have a list of their own.
  const shown = asked.answer?.sources.filter(({ kind }) => kind !== 'vault') ?? [];
  const isNone = asked.answer !== null && shown.length === 0;
  const add = (
    <Menu
      align="end"
      trigger={
        <Button size="small" kind="quiet" icon={PlusIcon} aria-label={t.addSource} busy={adding.isBusy}>
          {t.add}
        </Button>
      }
    >
      <MenuItem onClick={() => setOpen('url')}>{t.page}</MenuItem>
      <MenuItem onClick={() => setOpen('text')}>{t.text}</MenuItem>
      <MenuItem onClick={() => void addFile()}>{t.file}</MenuItem>
    </Menu>
  );
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.sources}</h2>
        {isAddedApart(asked, isNone) && add}
      </div>
      <Refused refusal={adding.refusal}>{adding.refusal?.code === tooLarge.code ? t.tooLarge : t.notAdded}</Refused>
      <Answered of={asked}>
        {() =>
          isNone ? (
            <Nothing action={add}>{t.none}</Nothing>
          ) : (
            <Rows isWhole>
              {shown.map(one => (
                <SourceRow key={one.id} source={one} scope={scope} />
              ))}
            </Rows>
          )
        }
      </Answered>
      {open && (
        <SourceDialog kind={open} scope={scope} find={find} onClose={() => setOpen(null)} onAdded={asked.again} />
      )}
    </section>
  );
}

const STATES = { queued: 'reading', processing: 'reading', indexing: 'reading', failed: 'failed' } as const; // assumed

type Scope = { veskId?: string };

function SourceRow({ source, scope }: { source: KnowledgeSource; scope: Scope }) {
  const { id, title, kind, url, state, chunkId, scope: reach } = source;
  const t = useWords(sourceWords);
  const wiki = useWords(wikiWords);
  const reaches = useWords(reachWords);
  const words = STATES[state as keyof typeof STATES];
  return (
    <Row
      icon={kind === 'url' ? GlobeIcon : FileIcon}
      title={title}
      about={[url, reach !== 'user' && reaches[`only_${reach}`], words && t[words]].filter(Boolean).join(' · ')}
    >
      {chunkId !== undefined && (
        <Button size="small" onClick={() => openView('source', { title, chunkId, ...scope })}>
          {t.look}
        </Button>
      )}
      <MoreMenu of={title}>
        <MenuItem onClick={() => openView('graph', { focus: `knowledge_source:${id}`, ...scope })}>
          {wiki.related}
        </MenuItem>
      </MoreMenu>
    </Row>
  );
}

interface DialogProps {
  kind: 'url' | 'text';
  scope: Scope;
  /** Looks whether it is there although its answer was lost. */
  find(isIt: (one: KnowledgeSource) => boolean): Promise<KnowledgeSource | false | null>;
  onClose(): void;
  onAdded(): void;
}

const anyText = text(undefined, 0);
const readFields = record({
  title: anyText,
  content: anyText,
  reach: readReach,
  /** The same for each try, so that a lost answer adds nothing twice. */
  idempotencyKey: text(),
});

function SourceDialog({ kind, scope, find, onClose, onAdded }: DialogProps) {
  const t = useWords(sourceWords);
  const { fields, change, forget, send, saved } = useFields(`source-${kind}`, scope.veskId, readFields, () => ({
    title: '',
    content: '',
    reach: EVERYWHERE,
    idempotencyKey: crypto.randomUUID(),
  }));
  const { title, content, reach } = fields;
  // For the key of other words Core would only repeat what it has answered to those.
  const write = (part: Partial<typeof fields>) => change({ ...part, idempotencyKey: crypto.randomUUID() });
  const isPage = kind === 'url';
  const url = /^https?:/i.test(content.trim()) ? content.trim() : `https://${content.trim()}`;
  const adding = useAction(({ title, content, reach, idempotencyKey }: typeof fields) => {
    const named = title.trim() === '' ? {} : { title };
    const add = () =>
      isPage
        ? knowledgeBase.addUrl({ ...named, url }, scope)
        : knowledgeBase.addText({ ...named, ...reach, content, idempotencyKey }, scope);
    // Another one may have been added since.
    const isIt = (one: KnowledgeSource) =>
      one.kind === kind &&
      (isPage
        ? one.url === undefined || isSameAddress(one.url, url)
        : one.title.trim() === (named.title ?? one.title).trim());
    // The dialog may be closed and opened again in between.
    return doneOnce(['source', scope, named, reach, content], add, () => find(isIt));
  });
  return (
    <FormDialog
      className="Knowledge-form"
      title={isPage ? t.addPage : t.addText}
      verb={t.add}
      isWhole={content.trim() !== ''}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={async () => {
        if (!(await send(title || content, () => adding.run(fields)))) return;
        onAdded();
        if (saved(fields, { idempotencyKey: crypto.randomUUID() })) onClose();
      }}
    >
      {isPage ? (
        <TextField label={t.address} value={content} maxLength={2_000} onValue={value => write({ content: value })} />
      ) : (
        <>
          <TextField label={t.title} value={title} maxLength={200} onValue={value => write({ title: value })} />
          <TextArea label={t.content} rows={8} value={content} onValue={value => write({ content: value })} />
          <div className="Knowledge-choices">
            <ReachChoice value={reach} onValue={value => write({ reach: value })} />
          </div>
        </>
      )}
      <Refused refusal={adding.refusal}>{t.notAdded}</Refused>
    </FormDialog>
  );
}
