import assert from 'node:assert/strict';
import test from 'node:test';
import { readMessageContentProvenance } from '../../../core-adapter/conversation-facts/messages/contentProvenance.ts';
import { normalizeStableChatMessage } from '../../../core-adapter/conversation-facts/messages/messageStability.ts';
import { readAssistantRunKernelReadPlane } from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { until } from '../../../shared/testing/until.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { playedChats } from '../../testing/playedChats.ts';
import { wordsIn } from '../../words/useWords.ts';
import { messageFacts } from '../details/facts.ts';
import { unregisteredIn } from '../details/provenance.ts';
import { sourcesOf } from '../details/sources.ts';
import { createChats } from '../state/chats.ts';
import { chatWords } from '../state/chatWords.ts';
import { type Line, type Speech, type WorkEntry, workEntry } from '../state/lines.ts';
import { mayHaveWork, workEntries } from './entries.ts';
import { answerWithSteps, stepCounts } from './stepsText.ts';
import { listedIn, stretchLine, workItems } from './stretches.ts';

const speech: Speech = { t: wordsIn(chatWords, 'en'), language: 'en' };

/** Plays a script of the local Core through the readers of the main process. */
async function played(text: string) {
  const fake = createFakeApi(playedChats({ language: 'en', pace: 0 }));
  Object.assign(globalThis, { fake });
  const chats = createChats({ api: fake.api });
  chats.start();
  await chats.load('c');
  await fake.api.chat.send(text, 'c', [], { clientMessageId: 'q' });
  await until('The run is done', () => chats.of('c').runs.get('played-1')?.run?.pending === false);
  const reply = chats.of('c').messages.at(-1)!;
  return { reply, live: chats.of('c').runs.get('played-1')! };
}
const told = ({ view, status, parentKey }: WorkEntry) =>
  view.type === 'said'
    ? view.text
    : (parentKey ? '· ' : '') + [view.title, view.about, status].filter(Boolean).join(' | ');

test('steps and words stand in the order in which they came', async () => {
  const cases: [string, string[]][] = [
    [
      '/tools',
      [
        'I read the function and run its tests.',
        'Read a file | src/sum.ts | done',
        'Ran the tests | npm test | failed',
        'An empty list has no first number. I give it one.',
        'Changed a file | src/sum.ts | done',
      ],
    ],
    [
      '/desktop',
      [
        'Open TextEdit | done',
        'Write the note | done',
        'Save it | done',
        'Checked the result | Saved, 5 characters | done',
      ],
    ],
    ['/project', ['Changed 2 files | +14 −1 | done', 'Checked the change | npm test | done']],
    ['/research', ['Read 2 pages | done']],
    ['/memory', ['Searched the web | night trains to Vienna | done']],
    [
      '/task',
      [
        'Read the notes of the last trip | done',
        '· Read a file | trip/notes.md | done',
        'Write the packing list | done',
        '· Wrote a file | trip/packing.md | done',
        '· Writes the list again, one thing a line | done',
        '· Changed a file | trip/packing.md | done',
        'Look for what is missing | done',
        '· Read the list again | trip/packing.md | done',
        'Checked the result | done',
      ],
    ],
    ['/plain', []],
  ];
  for (const [text, lines] of cases) {
    const { live, reply } = await played(text);
    assert.deepEqual(workEntries(live, reply.content ?? '', speech).map(told), lines, text);
  }
});

test('an earlier run offers its steps if it had a single one, and a plain answer none', async () => {
  const { live } = await played('/plain');
  const of = (status: 'succeeded' | 'failed', steps: number, route = 'chat_answer') => {
    // Beside those of the script there is the one of its making; one that fails lacks that of its text.
    const events = live.run!.events.length + Number(status === 'succeeded') + steps;
    return { durableRun: { ...live.run!, route, status, lastSnapshotSeq: events } };
  };
  for (const status of ['succeeded', 'failed'] as const) {
    assert.deepEqual([mayHaveWork(of(status, 0)), mayHaveWork(of(status, 1))], [false, true], status);
  }
  // A page of one file: the file, the list of files and the version.
  const assistantArtifact = { fileCount: 1 } as NonNullable<Parameters<typeof mayHaveWork>[0]['assistantArtifact']>;
  const withPage = (steps: number) =>
    mayHaveWork({ ...of('succeeded', 3 + steps, 'artifact_create'), assistantArtifact });
  assert.deepEqual([withPage(0), withPage(1)], [false, true]);
});

test('a failed command opens to what it wrote and how it ended', async () => {
  const { live } = await played('/tools');
  const line = workEntries(live, '', speech).find(({ kind }) => kind === 'command')?.view;
  assert.ok(line?.type === 'line');
  const [output, end] = line.details;
  assert.match(output?.type === 'code' ? output.text : '', /^\$ npm test\n.*# fail 1$/s);
  assert.deepEqual(end, { type: 'text', text: 'Ended with code 1' });
});

test('neighbouring steps of one kind are one line, and what was allowed, refused or broken stays in sight', () => {
  type Told = [key: string, kind?: 'browser' | 'file' | 'thought' | 'said', also?: object];
  const entry = ([key, kind = 'browser', also]: Told): WorkEntry => {
    if (kind === 'said')
      return workEntry({
        key,
        kind: 'reflection',
        status: 'done',
        seq: 0,
        view: { type: 'said', text: key, isGrowing: false },
      });
    const isThought = kind === 'thought';
    const part = isThought ? undefined : { kind, where: kind === 'file' ? `${key}.md` : 'ferry.example', ...also };
    const view = { type: 'line', icon: isThought ? 'thinking' : kind, title: key, details: [], part } as const;
    return {
      ...workEntry({ key, kind: 'observe', status: 'done', seq: 0, startedAtMs: 0, endedAtMs: 9_000, view }),
      ...also,
    };
  };
  const cases: [string, Told[], string[]][] = [
    ['a single step keeps its own words', [['a'], ['b', 'file']], ['a', 'b']],
    ['two are one', [['a'], ['b']], ['Used the browser · ferry.example · 2 steps · 9 s']],
    [
      'the running one counts with them',
      [['a'], ['b', 'browser', { status: 'running' }]],
      ['Used the browser · ferry.example · 2 steps · 9 s'],
    ],
    ['words part them', [['a'], ['x', 'said'], ['b']], ['a', 'x', 'b']],
    [
      'looks and thoughts are inside, uncounted',
      [['a'], ['t', 'thought'], ['s', 'browser', { isLook: true }]],
      ['a · 9 s'],
    ],
    [
      'one that failed, was declined or was allowed stands below, and parts nothing',
      [['a'], ['b'], ['f', 'browser', { status: 'failed' }], ['c'], ['p', 'browser', { isConfirmed: true }], ['d']],
      ['Used the browser · ferry.example · 4 steps · 9 s', '› f', '› p'],
    ],
    [
      'one that failed first stands where it was',
      [['f', 'browser', { status: 'failed' }], ['a'], ['b']],
      ['› f', 'Used the browser · ferry.example · 2 steps · 9 s'],
    ],
    [
      'files are named',
      [
        ['a', 'file'],
        ['b', 'file'],
      ],
      ['Worked on 2 files · a.md, b.md · 9 s'],
    ],
  ];
  for (const [name, told, lines] of cases) {
    const shown = workItems(told.map(entry)).map(item => {
      if (item.type === 'entry') return (item.isKept ? '› ' : '') + item.entry.key;
      const { title, about, end } = stretchLine(item, speech);
      return [title, about, end].filter(Boolean).join(' · ');
    });
    assert.deepEqual(shown, lines, name);
  }
  const [looked] = workItems(
    [['a'], ['s', 'browser', { isLook: true }], ['b'], ['t', 'thought']].map(one => entry(one as Told)),
  );
  assert.ok(looked?.type === 'stretch');
  const listed = listedIn(looked).map(({ key }) => key);
  assert.deepEqual(listed, ['a', 'b', 't'], 'it opens to as many steps as it counts');
  const growing = workItems([entry(['a']), entry(['Writing to the crew'])])[0]!;
  assert.ok(growing.type === 'stretch');
  const live = (now: string) => stretchLine(growing, speech, now);
  assert.deepEqual(
    [live('Working').title, live('Working').about, live('Writing to the crew').about],
    ['Using the browser', 'ferry.example · Writing to the crew', 'ferry.example'],
  );
  // Core's English words are a quote in a window of another language.
  const { view } = growing.inside.at(-1)!;
  const foreign = { ...growing.inside.at(-1)!, view: { ...view, title: '填写', quote: 'Writing to the crew' } as Line };
  const { quote, about } = stretchLine({ ...growing, inside: [growing.inside[0]!, foreign] }, speech, 'Working');
  assert.deepEqual([quote, about], ['Writing to the crew', 'ferry.example']);
});

test('a run of the agent kernel shows what its records tell', async () => {
  const { live, reply } = await played('/kernel');
  const answer = (await fake.api.assistantRun.getKernelToolCalls(live.runId)).payload;
  const entries = workEntries(live, reply.content ?? '', speech, readAssistantRunKernelReadPlane(answer));
  assert.deepEqual(entries.map(told), [
    'I read the function and run its tests.',
    'Read src/sum.ts | 14 lines | done',
    'Run the tests | 1 of 2 tests failed | done',
    'System: 80% of the budget of this run is used. | done',
    'An empty list has no first number. I give it one.',
    'Change src/sum.ts | 1 line changed | done',
    'Delete src/old.ts | Not done | cancelled',
  ]);
  const refused = entries.at(-1)!.view;
  assert.deepEqual(refused.type === 'line' && refused.details, [
    { type: 'text', text: 'System: your rules do not allow project.delete_file; nothing ran.' },
  ]);
});

test('a kernel run tells what a device lacks, its newest list, and which pages let only the person in', async () => {
  const shown = async (text: string) => {
    const { live, reply } = await played(text);
    const answer = (await fake.api.assistantRun.getKernelToolCalls(live.runId)).payload;
    return workEntries(live, reply.content ?? '', speech, readAssistantRunKernelReadPlane(answer));
  };
  const details = ({ view }: WorkEntry) =>
    view.type === 'line' ? view.details.map(one => ('text' in one ? one.text : one.type)) : [];
  const [list, server, film] = await shown('/kernel lacks');
  assert.equal(told(list!), 'To-do list | 1 of 2 | done');
  assert.deepEqual(details(list!), ['✓ Connect to the server', '✗ Convert the film']);
  assert.deepEqual(details(server!), ['lena@files.example.com:22']);
  assert.deepEqual(details(film!), ['Missing program: ffmpeg', 'brew install ffmpeg', 'remoteControl']);
  const pages = (await shown('/kernel pages')).at(-1)!;
  assert.equal(told(pages), 'One page lets only you in | waiting');
  assert.deepEqual(details(pages), ['example.com/members']);
});

test('an action that was only passed on does not count as done', async () => {
  const { live } = await played('/kernel opens');
  const answer = (await fake.api.assistantRun.getKernelToolCalls(live.runId)).payload;
  const entries = workEntries(live, '', speech, readAssistantRunKernelReadPlane(answer)).slice(-3);
  assert.deepEqual(entries.map(told), [
    'Open the timetable | done',
    'Open the map | The result isn’t certain | cancelled',
    'Open the tickets | failed',
  ]);
  const [{ view } = {}] = entries;
  const page = { type: 'link', href: 'https://example.com/timetable', text: 'example.com/timetable' };
  assert.deepEqual(view?.type === 'line' && view.details, [page]);
});

test('a line says how an action in the browser ended, and no mark says more', async () => {
  const { live } = await played('/browsed');
  const lines = workEntries(live, '', speech).map(told);
  assert.deepEqual(lines, [
    'Open the shop | shop.example/cart | done',
    'Open the sale | The page answered 404 | done',
    'Order | Confirmed once · Payment | done',
    "Save the cart | Ran under this task's grant · shop.example | done",
    'Write into the field | You enter the card details on the page | cancelled',
    'Open the account | Your turn · the page asks you to sign in | cancelled',
    'Publish the review | You declined · Send or publish | cancelled',
    'Open the router | Blocked: this address is not allowed | failed',
    'Next page | Failed | failed',
    'Next page | Blocked: you are using this tab | failed',
    'Pay | cancelled',
  ]);
  const asking = { ...live, run: { ...live.run!, events: live.run!.events, pending: true } };
  const newest = workEntries(asking, '', speech).map(told).at(-1);
  assert.equal(newest, 'Pay | Waiting for your confirmation · Payment | waiting');
});

test('what the automatic mode refused says why, and where a connector can be allowed', async () => {
  const { live, reply } = await played('/kernel auto');
  const answer = (await fake.api.assistantRun.getKernelToolCalls(live.runId)).payload;
  const entries = workEntries(live, reply.content ?? '', speech, readAssistantRunKernelReadPlane(answer));
  const [denied, untrusted, off] = entries.slice(-3).map(({ view }) => (view.type === 'line' ? view.details : []));
  assert.deepEqual(denied, [{ type: 'text', text: 'Denied: Delete src/old.ts · Nobody asked for it' }]);
  assert.match(String(untrusted?.[0]?.type === 'text' && untrusted[0].text), /not authorized for this in this project/);
  assert.deepEqual(untrusted?.[1], { type: 'settings', tab: 'connectors', text: 'Open connectors and skills' });
  assert.deepEqual(off, [
    { type: 'text', text: 'You have switched off web pages for the assistant.' },
    { type: 'settings', tab: 'browser', text: 'Change this in the settings' },
  ]);
});

test('the line of an incident stands for the steps that it counts, as it ended', async () => {
  const { live } = await played('/task');
  const [first] = live.run!.events;
  const incident = (seq: number, state: string, en: string) => ({
    ...first!,
    eventId: `incident-${seq}`,
    seq,
    type: 'run_progress_step',
    payload: {
      stepId: 'run.incident',
      incidentId: 'i',
      stepKey: 'execute.2',
      state,
      latest: 'reflected',
      count: seq,
      counts: { stepFailed: 1, stalled: 0, reflected: 1 },
      sourceEventId: 'e',
      localizedTitle: { en, zh: en },
    },
  });
  const events = [...live.run!.events, incident(900, 'open', 'Trouble'), incident(901, 'recovered', 'It went well')];
  const lines = workEntries({ ...live, run: { ...live.run!, events } }, '', speech).map(told);
  assert.ok(lines.includes('· It went well | done'), lines.join('\n'));
  assert.ok(!lines.some(line => /Trouble|one thing a line/.test(line)));
});

test('the steps of an answer are counted, and can be kept as a text with it', async () => {
  const { reply, live } = await played('/tools');
  const steps = workEntries(live, reply.content!, speech);
  assert.deepEqual(stepCounts(steps, speech.t), ['1 command · 2 files · 1 failed']);
  const text = answerWithSteps('Mend the sum', steps, 'Done.', speech.t);
  assert.ok(text.startsWith('**Mend the sum**\n\n- ✓ I read the function and run its tests.\n'), text);
  assert.match(text, /- ✗ Ran the tests · npm test\n {2}```\n {2}\$ npm test\n/);
  assert.match(text, /- `src\/sum\.ts` \+\d+ −\d+\n/);
  assert.ok(text.endsWith('\n---\n\nDone.\n'));
});

test('the details of a reply name its model, its sources and how long it took', async () => {
  const { reply, live } = await played('/search');
  const facts = Object.fromEntries(messageFacts(reply, live, speech).map(({ label, values }) => [label, values]));
  assert.deepEqual(facts['Sources'], [{ href: 'https://example.com/', text: 'Example Domain' }]);
  assert.deepEqual(facts['Model'], ['deepseek/deepseek-v4.1-flash']);
  assert.equal(facts['Cost'], undefined);

  const run = live.run!;
  const events = run.events.map(event => ({ ...event, payload: { ...event.payload, model: 'core-route-rules' } }));
  const byRules = messageFacts(reply, { ...live, run: { ...run, events } }, speech);
  assert.ok(
    !byRules.some(({ label }) => label === 'Model'),
    'no model chose the way, and none is known to have written',
  );
});

test('the details tell on what a reply drew, what it took, and what is to be remembered', async () => {
  const { reply, live } = await played('/memory');
  const facts = Object.fromEntries(messageFacts(reply, live, speech).map(({ label, values }) => [label, values]));
  assert.deepEqual(facts['Based on'], ['1 memory (preference)', '1 passage of your documents', 'Skills: travel-plans']);
  assert.deepEqual(facts['Memory'], ['Something to remember (fact), once you confirm it']);
  assert.deepEqual(facts['Cost'], ['6,160 tokens read, 40 written', 'Effort: Standard']);
  assert.deepEqual(facts['Context'], [
    '3% full: 6,160 of 180,000 tokens',
    'Tools 2,000 · Instructions 1,900 · Connectors 1,100 · Your instructions 500 · Knowledge 420',
    'Memory files: travel.md',
    'Connector tools: calendar.find_events',
    'Left out in part: Knowledge',
  ]);
  assert.deepEqual(facts['Text from'], ['Source not registered']);
});

test('the details name the model that steered the browser', async () => {
  const { reply, live } = await played('/website');
  const facts = Object.fromEntries(messageFacts(reply, live, speech).map(({ label, values }) => [label, values]));
  assert.deepEqual(facts['In the browser'], [
    'veskbrell/browser-small · chose 3 steps, 0.3 s each',
    '1 of them left to the model of the reply',
  ]);
});

test('the numbers of the sources are those by which the reply names them', async () => {
  const { live } = await played('/research');
  const sources = sourcesOf(live.runId, live.run!.events).map(({ number, title }) => `${number} ${title}`);
  assert.deepEqual(sources, ['1 How tides come about', '2 The moon and the sea']);
});

test('a passage of which nobody said where it comes from is marked', () => {
  const content = 'From the model. From nobody.';
  const segment = { kind: 'model', callId: 'call', range: [0, 15] };
  const own = readMessageContentProvenance({ v: 1, segments: [segment] }, content.length)!;
  const message = { ...normalizeStableChatMessage({ messageId: 'm', role: 'assistant', content }), content };
  assert.deepEqual(unregisteredIn(content, own), ['From nobody.']);
  const said = (contentProvenance: typeof own) =>
    messageFacts({ ...message, contentProvenance }, undefined, speech).find(({ label }) => label === 'Text from')
      ?.values;
  assert.deepEqual(said(own), ['the model', 'Source not registered']);
  const whole = readMessageContentProvenance({ v: 1, segments: [{ ...segment, range: [0, content.length] }] });
  assert.deepEqual(said(whole!), ['the model']);
});

test('a kernel run that waits shows its question and its plan, unless the reply has asked already', async () => {
  const { live } = await played('/kernel');
  const plane = readAssistantRunKernelReadPlane((await fake.api.assistantRun.getKernelToolCalls(live.runId)).payload)!;
  const waiting = (pause: object, reply = '') =>
    workEntries(live, reply, speech, readAssistantRunKernelReadPlane({ ...plane, ok: true, reminders: [], pause }))
      .slice(-1)
      .map(told);
  const asks = { reason: 'clarification_required', detail: { question: 'Keep the old file?' } };
  assert.deepEqual(waiting(asks), ['Keep the old file?']);
  assert.notDeepEqual(waiting(asks, 'Done so far. Keep the old file?'), ['Keep the old file?']);
  const plan = { kind: 'plan', summary: 'Two steps', steps: ['Read', 'Write'] };
  assert.deepEqual(waiting({ reason: 'confirmation_required', detail: plan }), ['Two steps | waiting']);
});

test('what a stopped run had only planned is not told as done', async () => {
  const { live } = await played('/project');
  const { events } = live.run!;
  const at = events.findLastIndex(({ payload }) => (payload as { stepId?: string }).stepId === 'project.edit.plan');
  const run = { ...live.run!, status: 'cancelled' as const, events: events.slice(0, at + 1) };
  const lines = workEntries({ ...live, run }, '', speech).map(told);
  assert.deepEqual(lines, ['Planned to change 2 files | +14 −1 | cancelled']);
});

test('a step on the desktop that has begun stands before those still to come', async () => {
  const { live } = await played('/desktop');
  const { run } = live;
  const begun = run!.events.findIndex(({ payload }) => payload['stepId'] === 'desktop.step');
  const early = { ...live, run: { ...run!, pending: true, events: run!.events.slice(0, begun + 1) } };
  assert.deepEqual(
    workEntries(early, '', speech).map(({ view }) => view.type === 'line' && view.title),
    ['Open TextEdit', 'Write the note', 'Save it'],
  );
});

test('an attachment of which only a part was read says so', async () => {
  const { live } = await played('/search');
  const run = live.run!;
  const toolCallId = String(run.events.find(({ payload }) => payload['toolCallId'])?.payload['toolCallId']);
  const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
  const read = (attachmentRead: object) => ({
    ...run.events.at(-1)!,
    type: 'run_progress_step',
    seq: 90,
    payload: {
      stepId: 'tool.document.attachment_read',
      phase: 'tool',
      status: 'completed',
      toolCallId,
      target: { kind: 'attachment', label: 'Lease.pdf' },
      attachmentRead: { attachmentId, ...attachmentRead },
    },
  });
  const line = (attachmentRead: object) =>
    workEntries({ ...live, run: { ...run, events: [read(attachmentRead)] } }, '', speech).map(told);
  const title = 'Read an attachment | Lease.pdf';
  assert.deepEqual(line({ status: 'full', complete: true }), [`${title} | done`]);
  assert.deepEqual(line({ status: 'partial', unitsNotRead: 12 }), [`${title} · 12 pages were not read | done`]);
  assert.deepEqual(line({ status: 'not_read', reason: 'encrypted' }), [
    `${title} · It is protected by a password | failed`,
  ]);
});

test('what did not get into its project can be tried again, until it has', async () => {
  const { live } = await played('/update');
  const run = live.run!;
  const lines = (events: typeof run.events) => workEntries({ ...live, run: { ...run, events } }, '', speech);
  const [failed] = lines(run.events);
  assert.equal(failed && told(failed), 'Project update | The computer with the folder is offline. | failed');
  assert.deepEqual(failed?.view.type === 'line' && failed.view.details.map(({ type }) => type), [
    'file',
    'projectUpdate',
  ]);
  const event = run.events.find(({ payload }) => payload['phase'] === 'project_update')!;
  const { nextActions: _, localizedDetail, ...payload } = event.payload;
  const applied = { ...event, seq: 90, payload: { ...payload, stepId: 'project.update.applied' } };
  assert.deepEqual(lines([...run.events, applied]).map(told), ['Project update | done']);
  const undoable = { ...applied.payload, undoable: true, movableToRoot: true, commandId: `command_${'a'.repeat(32)}` };
  const [line] = lines([...run.events, { ...applied, payload: undoable }]);
  const offered = line?.view.type === 'line' ? line.view.details.at(-1) : undefined;
  assert.deepEqual(offered?.type === 'projectUpdate' && offered.can, { retry: false, move: true, undo: true });
});

test('an edit that stopped halfway says what was written, and can be undone', async () => {
  const { live } = await played('/project half');
  const [edit] = workEntries(live, '', speech);
  const details = edit?.view.type === 'line' ? edit.view.details : [];
  assert.equal(edit && told(edit), 'Stopped while changing 2 files | +14 −1 | failed');
  assert.match(JSON.stringify(details), /1 file was already written.*"type":"undoWrite"/);
});

test('what a run thought is there also when Core keeps only what it was about, and never twice', async () => {
  const { live } = await played('/tools');
  const [block] = [{ blockIndex: 0, callIndex: 0, attemptGeneration: 1, text: 'Which tools fit', source: 'model' }];
  const thinkingSummaries = [{ ...block, chars: 15, truncated: false, redacted: false, durationMs: 900 }] as never;
  const later = { ...live, asides: [], run: { ...live.run!, events: [], thinkingSummaries } };
  assert.deepEqual(workEntries(later, '', speech).map(told), ['Thought | Which tools fit | done']);
  const aside = { segmentSeq: 1, kind: 'thinking', afterSeq: 0, text: 'Hm', summary: null } as never;
  const both = workEntries({ ...later, asides: [aside] }, '', speech);
  assert.equal(both.length, 1);
});

test('who refused only the way into the folder has not refused the edit', async () => {
  const { live } = await played('/project');
  const run = live.run!;
  const commit = run.events.find(({ payload }) => payload['stepId'] === 'project.edit.commit')!;
  const refused = (stepId: string) => {
    const event = {
      ...commit,
      seq: 90,
      payload: { ...commit.payload, stepId, status: 'cancelled', decision: 'rejected' },
    };
    const [edit] = workEntries({ ...live, run: { ...run, events: [...run.events, event] } }, '', speech);
    const details = edit?.view.type === 'line' ? edit.view.details : [];
    return [edit && told(edit), details.some(one => one.type === 'text' && one.text === speech.t.notSaved)];
  };
  assert.deepEqual(refused('project.edit.local_sync'), ['Changed 2 files | +14 −1 | done', true]);
  assert.deepEqual(refused('project.edit.commit'), ['You declined the change | +14 −1 | cancelled', false]);
});

test('a picture that was not taken says why', async () => {
  const { live } = await played('/tools');
  const run = live.run!;
  const events = run.events.map(event => {
    const screenshot = { captured: false, reason: 'page_unreachable' };
    return event.payload['phase'] === 'tool' ? { ...event, payload: { ...event.payload, screenshot } } : event;
  });
  const lines = workEntries({ ...live, run: { ...run, events } }, '', speech);
  assert.match(JSON.stringify(lines), /Screenshot unavailable: the page did not load/);
});

test('a run on the desktop names its browser, and why it is not the one in the application', async () => {
  const { live } = await played('/desktop');
  const { run } = live;
  const browser = { preference: 'in_app', plane: 'system', inAppUnavailableReason: 'switched_off' };
  const events = run!.events.map(event =>
    event.payload['stepId'] === 'desktop.plan' ? { ...event, payload: { ...event.payload, browser } } : event,
  );
  const [first] = workEntries({ ...live, run: { ...run!, events } }, '', speech);
  assert.equal(first && told(first), 'Uses the system browser | The in-app browser is switched off | done');
});

test('a failed step on the desktop says why in words, and by its code where there are none', async () => {
  const { live } = await played('/desktop');
  const { run } = live;
  const begun = run!.events.findIndex(({ payload }) => payload['stepId'] === 'desktop.step');
  const why = (failureCode: string) => {
    const payload = { ...run!.events[begun]!.payload, status: 'failed', failureCode };
    const events = [...run!.events.slice(0, begun), { ...run!.events[begun]!, payload }];
    const [{ view } = { view: null }] = workEntries({ ...live, run: { ...run!, events } }, '', speech);
    return view?.type === 'line' && view.details;
  };
  assert.deepEqual(why('desktop_app_not_found'), [{ type: 'text', text: 'There is no such app on this computer.' }]);
  assert.deepEqual(why('desktop_new_code'), [{ type: 'text', text: 'desktop_new_code' }]);
});

test('a step that goes on where its last round ended says which part this is', async () => {
  const { live } = await played('/task');
  const started = live.run!.events.find(({ payload }) => payload['stepId'] === 'agent.step.started')!;
  const step = started.payload['step'] as { attempt?: number };
  const told = (seq: number, attempt: number, more: object) => ({
    ...started,
    eventId: `part-${seq}`,
    seq,
    payload: { ...started.payload, order: 900 + seq, step: { ...step, attempt }, ...more },
  });
  const ended = { stepId: 'agent.step.failed', status: 'failed', failureCode: 'agent_task_step_continued' };
  const events = [started, told(901, 1, ended), told(902, 2, {})];
  const entries = workEntries({ ...live, run: { ...live.run!, events } } as typeof live, '', speech);
  const [line] = entries.flatMap(({ view }) => (view.type === 'line' && view.icon === 'task' ? [view.about] : []));
  assert.equal(line, 'going on, part 2');
});
