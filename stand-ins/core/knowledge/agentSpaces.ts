/** What the agents of a person do for them here: little of it is made up, the rest is what the person does. */
import { createHash } from 'node:crypto';
import { agentAreaRoutes } from '../../../core-contracts/knowledge/agentRoutes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { type Account, hex, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';
import { conflict, defaultAgentOf } from './memories.ts';

type Listed = JsonRecord & { id: string };
interface Space {
  contacts: (Listed & { revision: number; answered: boolean })[];
  delegations: (Listed & { status: string })[];
  /** Only the person's own: those of the system come with each answer. */
  templates: { revision: number; own: JsonRecord[] };
  sources: (Listed & { revision: number })[];
  intakePaused: boolean;
  watches: { watchId: string; conversationId: string }[];
}

const digits = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32);
const SYSTEM_TEMPLATES = [
  { id: 'week', title: 'Plan my week', prompt: 'Look at what is open and plan my week.', origin: 'system' },
  {
    id: 'sys_remember',
    version: 1,
    action: 'remember',
    origin: 'system',
    title: 'Remember this',
    prompt: 'Remember for me: ',
  },
];

export function agentSpaceHandlers({ accounts, clock, namedAgents: named, records }: Core) {
  const spaces = records.listed<Space>('agent-spaces');
  const looks = records.listed<{ style: string }>('agent-looks');
  const preferences = records.listed<JsonRecord>('agent-contact-preferences');

  /** Null for an agent of somebody else. */
  function spaceOf(account: Account, id: string): Space | null {
    const isDefault = id === defaultAgentOf(account);
    if (!isDefault && named.get(id)?.userId !== account.userId) return null;
    const createdAt = iso(clock.now());
    const text = 'The club meets tomorrow. Shall I print the statutes?';
    const contact = { id: `vesk_contact_${digits(id)}`, text, revision: 1, answered: false, createdAt };
    const delegation = {
      id: `delegation_${digits(id)}`,
      title: 'Find a room for the club',
      status: 'running',
      createdAt,
    };
    const made = isDefault && account.madeUp;
    return {
      contacts: made ? [contact] : [],
      delegations: made ? [delegation] : [],
      sources: [],
      watches: [],
      templates: { revision: 1, own: [] },
      intakePaused: false,
      ...spaces.get(id),
    };
  }
  const templatesOf = ({ templates: { revision, own } }: Space) => {
    const changed = new Set(own.map(one => one['id']));
    return ok({ revision, templates: [...SYSTEM_TEMPLATES.filter(one => !changed.has(one.id)), ...own] });
  };
  type Asked = { account: Account; values: { namedAgentId: string } };
  const inSpace =
    <Q extends Asked>(
      answer: (space: Space, request: Q, keep: (changes: Partial<Space>) => Space) => ReturnType<typeof ok>,
    ) =>
    (request: Q) => {
      const id = request.values.namedAgentId;
      const space = spaceOf(request.account, id);
      if (!space) return notFound('personal_agent');
      return answer(space, request, changes => {
        const next = { ...space, ...changes };
        spaces.put(id, next);
        return next;
      });
    };

  return serve(agentAreaRoutes, accounts.signedIn, {
    appearance: {
      GET: ({ account }) => ok({ style: looks.get(account.userId)?.style ?? 'brelling' }),
      PUT({ account, body }) {
        const style = String(body['style']);
        looks.put(account.userId, { style });
        return ok({ style });
      },
    },
    contactPreferences: {
      GET: ({ account }) => ok({ preferences: { enabled: true, ...preferences.get(account.userId) } }),
      PUT({ account, body }) {
        preferences.put(account.userId, body);
        return ok({ preferences: body });
      },
    },
    agent: {
      PATCH({ account, body, values }) {
        const found = named.get(values.namedAgentId);
        if (found?.userId !== account.userId) return notFound('personal_agent');
        if (body['expectedRevision'] !== found.revision) return conflict();
        const agent = { ...found, accent: body['accent'], revision: found.revision + 1 };
        named.put(found.id, agent);
        return ok({ agent });
      },
    },
    read: inSpace(() => ok()),
    followUps: inSpace(() => ok()),
    rewrite: inSpace((_space, { body }) =>
      ok({ text: `${String(body['draft']).trim().replace(/\.?$/, '.')} Thank you!` }),
    ),
    contacts: inSpace(({ contacts }) => ok({ contacts })),
    contactReply: inSpace(({ contacts }, { body, values }, keep) => {
      const found = contacts.find(one => one.id === values.contactId);
      if (!found) return notFound('contact');
      if (body['expectedRevision'] !== found.revision) return conflict();
      const contact = { ...found, answered: true, revision: found.revision + 1 };
      keep({ contacts: contacts.map(one => (one === found ? contact : one)) });
      return ok({ contact });
    }),
    intentTemplates: {
      GET: inSpace(space => templatesOf(space)),
      PUT: inSpace(({ templates }, { body }, keep) => {
        if (body['expectedRevision'] !== templates.revision) return conflict();
        const own = body['templates'] as JsonRecord[];
        return templatesOf(keep({ templates: { revision: templates.revision + 1, own } }));
      }),
    },
    intentTemplatesReset: inSpace(({ templates: { revision } }, { body }, keep) =>
      body['expectedRevision'] === revision
        ? templatesOf(keep({ templates: { revision: revision + 1, own: [] } }))
        : conflict(),
    ),
    home: inSpace(({ watches }) => ok({ watches })),
    watches: inSpace(({ watches }, { body }, keep) => {
      const conversationId = String(body['conversationId']);
      const held = watches.find(one => one.conversationId === conversationId);
      const watch = held ?? { watchId: hex('watch'), conversationId };
      if (!held) keep({ watches: [...watches, watch] });
      return ok({ watch });
    }),
    watch: inSpace(({ watches }, { values }, keep) => {
      keep({ watches: watches.filter(one => one.watchId !== values.watchId) });
      return ok();
    }),
    delegations: inSpace(({ delegations }, { values }) => {
      const { status = 'all' } = values;
      return ok({ delegations: delegations.filter(one => status === 'all' || one.status === status) });
    }),
    delegation: inSpace(({ delegations }, { values }) => {
      const found = delegations.find(one => one.id === values.delegationId);
      const steps = [{ text: 'Asked the library for its free evenings.', at: iso(clock.now()) }];
      return found ? ok({ delegation: found, timeline: steps }) : notFound('delegation');
    }),
    sources: {
      GET: inSpace(({ sources, intakePaused }) => ok({ sources, intakePaused })),
      PUT: inSpace(({ sources }, { body }, keep) => {
        let next = sources;
        for (const { id, expectedRevision, removed, ...changes } of body['sources'] as JsonRecord[]) {
          const found = next.find(one => one.id === id);
          if (id === undefined) next = [...next, { ...changes, id: hex('source'), revision: 1 }];
          else if (!found) return notFound('source');
          else if (found.revision !== expectedRevision) return conflict();
          else if (removed) next = next.filter(one => one !== found);
          else next = next.map(one => (one === found ? { ...one, ...changes, revision: one.revision + 1 } : one));
        }
        keep({ sources: next });
        return ok({ sources: next });
      }),
    },
    sourceDecisions: inSpace(() => ok({ decisions: [] })),
    sourceReevaluate: inSpace(() => ok()),
    pauseIntake: inSpace((_space, { body }, keep) => {
      keep({ intakePaused: body['paused'] === true });
      return ok();
    }),
    routines: () => ok({ routines: [] }),
  });
}
