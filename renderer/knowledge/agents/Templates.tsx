/** What a person often asks of an agent. */
import { useRef, useState } from 'react';
import { VESK_INTENT_TEMPLATES_MAX } from '../../../core-adapter/knowledge/agentArea.ts';
import {
  type AgentTemplate,
  newTemplate,
  readTemplate,
  readTemplates,
} from '../../../core-adapter/knowledge/agentFacts.ts';
import { sameJson } from '../../../shared/json.ts';
import { type JsonRecord, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { asSeen } from '../../../shared/shownText.ts';
import { outbox } from '../../chat/state/stores.ts';
import { Button } from '../../design/Button.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { ListIcon, MoreIcon, PlusIcon } from '../../design/icons.tsx';
import { Menu, MenuItem } from '../../design/Menu.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { TextArea } from '../../design/TextArea.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Answered, isOutdated, Nothing, Refused } from '../../page/Answered.tsx';
import { isSo, part, useAction } from '../../page/answers.ts';
import { MoreMenu } from '../../page/MoreMenu.tsx';
import { nextIntents } from '../../page/nextIntent.ts';
import { useFields } from '../../page/typed/useFields.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, ask, type Refusal } from '../../state/bridge.ts';
import { route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import { askAgent } from './area.ts';
import { areaWords } from './areaWords.ts';

/** Of the person's own: what they say, in whatever order. */
const wordsOf = (templates: readonly JsonRecord[]) =>
  templates
    .flatMap(raw => {
      const { title, prompt, isOwn } = readTemplate(raw) ?? {};
      return isOwn ? [`${title} ${prompt}`] : [];
    })
    .sort();

type Kept = { raw: JsonRecord; template: AgentTemplate };

type Held = NonNullable<ReturnType<typeof readTemplates>>;
/** The whole set goes back, also what cannot be shown here. */
const ownOf = ({ templates }: Held) => templates.filter(raw => readTemplate(raw)?.isOwn !== false);
const without = (own: readonly JsonRecord[], id: string) => own.filter(one => readTemplate(one)?.id !== id);

export function Templates({ veskId, chat }: { veskId: string; chat: string | undefined }) {
  const t = useWords(areaWords);
  const asked = useAnswer(() => part(askAgent('intentTemplates.get', { veskId }), readTemplates), veskId);
  const [open, setOpen] = useState<Kept | 'new' | null>(null);
  const held = asked.answer;
  const all: Kept[] = (held?.templates ?? []).flatMap(raw => {
    const template = readTemplate(raw);
    return template ? [{ raw, template }] : [];
  });
  const own = held ? ownOf(held) : [];
  /** How they are after the change that is on its way: the next one is made to that. */
  const following = useRef<Promise<Held | null> | null>(null);
  const saving = useAction(
    async (change: (own: readonly JsonRecord[]) => JsonRecord[]) => {
      const before = following.current;
      const putting = (async () => {
        const now = (await before) ?? held!;
        return ask(
          askAgent('intentTemplates.put', { veskId, expectedRevision: now.revision, templates: change(ownOf(now)) }),
        );
      })();
      const next = putting.then(asked.again);
      following.current = next;
      await next;
      if (following.current === next) following.current = null;
      return putting;
    },
    change => isSo(asked.again, now => sameJson(wordsOf(now.templates), wordsOf(change(ownOf(now))))),
  );
  const resetting = useAction(
    () => askAgent('intentTemplates.reset', { veskId, expectedRevision: held?.revision }),
    () => isSo(asked.again, now => now.revision !== held?.revision),
  );
  const isSure = (message: string, confirmLabel: string) =>
    api.dialog.confirmChoice({ message, confirmLabel, destructive: true });
  async function remove({ template }: Kept) {
    if (await isSure(t.sureToRemove(template.title), t.remove)) await saving.run(now => without(now, template.id));
  }
  async function reset() {
    if (!(await isSure(t.sureToReset, t.reset))) return;
    await resetting.run();
    asked.again();
  }
  function use({ title, intent, ...template }: AgentTemplate, id: string) {
    const prompt = asSeen(template.prompt);
    const written = outbox.textOf(id);
    // What stands in the field stays there.
    outbox.write(id, written.trim() === '' ? prompt : `${written}\n\n${prompt}`);
    nextIntents.drop(...outbox.bagsOf(id));
    if (intent) nextIntents.add(outbox.bagFor(id), { title, intent });
    route.openChat(id);
  }
  // Missing where this Core has none. While Core is away, the lists above say so.
  if (!held) return null;
  const refusal = saving.refusal ?? resetting.refusal;
  // All of them are kept together.
  const isChanging = saving.isBusy || resetting.isBusy;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.templates}</h2>
        {own.length < VESK_INTENT_TEMPLATES_MAX && (
          <Button size="small" kind="quiet" icon={PlusIcon} onClick={() => setOpen('new')}>
            {t.newTemplate}
          </Button>
        )}
        {own.length > 0 && (
          <Menu align="end" trigger={<IconButton icon={MoreIcon} label={t.templates} disabled={isChanging} />}>
            <MenuItem onClick={() => void reset()}>{t.reset}</MenuItem>
          </Menu>
        )}
      </div>
      {!open && (
        <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
          {t.notDone}
        </Refused>
      )}
      <Answered of={asked} lines={2}>
        {() =>
          all.length === 0 ? (
            <Nothing>{t.noTemplates}</Nothing>
          ) : (
            <Rows isWhole>
              {all.map(one => (
                <Row
                  key={one.template.id}
                  isBusy={isChanging}
                  icon={ListIcon}
                  title={one.template.title}
                  about={one.template.prompt}
                >
                  {chat && (
                    <Button size="small" onClick={() => use(one.template, chat)}>
                      {t.use}
                    </Button>
                  )}
                  <MoreMenu of={one.template.title}>
                    <MenuItem onClick={() => setOpen(one)}>{t.change}</MenuItem>
                    {one.template.isOwn && <MenuItem onClick={() => void remove(one)}>{t.remove}</MenuItem>}
                  </MoreMenu>
                </Row>
              ))}
            </Rows>
          )
        }
      </Answered>
      {open && (
        <TemplateDialog
          veskId={veskId}
          kept={open === 'new' ? null : open}
          refusal={saving.refusal}
          onClose={() => setOpen(null)}
          onSave={async (fields, fresh) => {
            const before = open === 'new' ? null : open;
            const origin = before?.template.isOwn === false ? 'override' : (before?.raw['origin'] ?? 'user');
            const next = { ...(before?.raw ?? fresh), ...fields, origin };
            // By its name: what is shown may have been read anew since the dialog was opened.
            const id = before?.template.id ?? fresh.id;
            return (await saving.run(now => [...without(now, id), next])) !== null;
          }}
        />
      )}
    </section>
  );
}

const anyText = text(undefined, 0);
const readFields = record({ title: anyText, prompt: anyText });

interface DialogProps {
  veskId: string;
  kept: Kept | null;
  refusal: Refusal | null;
  onClose(): void;
  /** Whether it is saved. */
  onSave(fields: { title: string; prompt: string }, fresh: ReturnType<typeof newTemplate>): Promise<boolean>;
}

function TemplateDialog({ veskId, kept, refusal, onClose, onSave }: DialogProps) {
  const t = useWords(areaWords);
  const of = `${veskId} ${kept?.template.id ?? 'new'}`;
  const { fields, change, forget, send, saved } = useFields('template', of, readFields, () => ({
    title: kept?.template.title ?? '',
    prompt: kept?.template.prompt ?? '',
  }));
  const { title, prompt } = fields;
  // What is typed after it was saved changes the same one.
  const [fresh] = useState(newTemplate);
  return (
    <FormDialog
      className="Knowledge-form"
      title={kept ? t.changeTemplate : t.newTemplate}
      isWhole={title.trim() !== '' && prompt.trim() !== ''}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={async () => {
        const done = await send(title, async () => (await onSave({ title, prompt }, fresh)) || null);
        if (done && saved(fields)) onClose();
      }}
    >
      <TextField label={t.name} value={title} maxLength={200} onValue={value => change({ title: value })} />
      <TextArea
        label={t.prompt}
        rows={5}
        maxLength={8_000}
        value={prompt}
        onValue={value => change({ prompt: value })}
      />
      <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
        {t.notDone}
      </Refused>
    </FormDialog>
  );
}
