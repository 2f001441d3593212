/** Core's projects as the pages reach them: through the main process, in the name of whoever is signed in. */
import {
  type ClientRequest,
  type ClientTransport,
  createCommandBusEditingClient,
} from '../../../core-adapter/projects/commandBusEditingClient.ts';
import {
  type PatchConflictKind,
  parseCommandBusPatchConflict,
} from '../../../core-adapter/projects/commandBusPatch.ts';
import { createProjectWorkspaceClient } from '../../../core-adapter/projects/projectWorkspaceClient.ts';
import {
  attachProjectWorkspaceHydrateTruncation,
  type ProjectWorkspaceHydrate,
  parseProjectWorkspaceHydrateResponse,
} from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';
import { projectWorkspaceFailureCode } from '../../../core-adapter/projects/projectWorkspacePromotion.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../../core-contracts/headers.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { api, isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import { session } from '../../state/stores.ts';
import { projectChanges } from './projectList.ts';

/** Why a change does not fit the text that it is for. Core has one code for all such refusals. */
function patchConflictOf(payload: unknown): PatchConflictKind | null {
  const error = isRecord(payload) ? own(payload, 'error') : null;
  try {
    return parseCommandBusPatchConflict(isRecord(error) ? own(error, 'details') : null)?.kind ?? null;
  } catch {
    return null;
  }
}

/** Core, or the way there, did not do what was asked. */
class Refused extends Error {
  readonly refusal: Refusal;
  constructor({ status, error, payload, unclear }: IpcAnswer) {
    super(error ?? 'Core refused.');
    const code = patchConflictOf(payload) ?? projectWorkspaceFailureCode(payload);
    this.refusal = {
      success: false,
      ...(code !== null && { code }),
      ...(status !== undefined && { status }),
      ...(error !== undefined && { error }),
      ...(unclear && { unclear }),
    };
  }
}

function payloadOf(answer: IpcAnswer): unknown {
  if (!answer.success) throw new Refused(answer);
  return answer.payload;
}

/** What `useAnswer` and `useAction` take: a refusal in place of an error. An answer that can't be read is no refusal of Core. */
export async function valueOrRefusal<T>(work: () => Promise<T>): Promise<T | Refusal> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof Refused) return error.refusal;
    const told = error instanceof Error ? error.message : String(error);
    return { success: false, code: 'answer_unreadable', error: told };
  }
}

/** For what Core does once, however often it is asked with the same key. Where its answer is lost, it tells what it made. */
export async function repeated<T extends object | true>(work: () => Promise<T>): Promise<T | Refusal> {
  const ask = () => valueOrRefusal(work);
  return settled<T | Refusal, T>(ask(), async () => {
    const again = await ask();
    return isRefusal(again) ? null : (again as T);
  });
}

const optionsOf = ({ method, body }: ClientRequest) => ({ method, body: JSON.parse(body) as unknown });

const busTransport: ClientTransport = async (path, request) => {
  const idempotencyKey = request?.headers[IDEMPOTENCY_KEY_HEADER];
  const options = request && { ...optionsOf(request), ...(idempotencyKey && { idempotencyKey }) };
  return payloadOf(await api.core.commandBusRequest(path, options));
};

const projectTransport: ClientTransport = async (path, request) => {
  const answer = await api.project.request(path, request && optionsOf(request));
  const payload = payloadOf(answer);
  attachProjectWorkspaceHydrateTruncation(payload, answer.hydrateTruncation);
  return payload;
};

export const context = () => session.get().productContext;
export const commandBus = createCommandBusEditingClient({ transport: busTransport, context });
export const projectClient = createProjectWorkspaceClient({ transport: projectTransport });

export const getFromProject = (path: string): Promise<unknown> => projectTransport(path);
export const postToProject = (path: string, body: object): Promise<unknown> =>
  projectTransport(path, { method: 'POST', headers: {}, body: JSON.stringify(body) });

/** For who has to know what became of a change. */
export async function hydrateAnew(projectId: string): Promise<ProjectWorkspaceHydrate> {
  const answer = await projectTransport(projectRoutes.hydrate.path({ projectId }));
  const held = context();
  if (!held) throw new Error('Authoritative ProductContext is unavailable.');
  return parseProjectWorkspaceHydrateResponse(answer, held);
}

let reading: { about: string; whole: Promise<ProjectWorkspaceHydrate> } | null = null;

/** The whole project, as it is now. All views of it ask at once when something changes, and share one answer. */
export function hydrateOf(projectId: string): Promise<ProjectWorkspaceHydrate> {
  const about = `${projectId},${projectChanges()}`;
  if (reading?.about === about) return reading.whole;
  const whole = hydrateAnew(projectId).finally(() => {
    if (reading?.whole === whole) reading = null;
  });
  reading = { about, whole };
  return whole;
}
