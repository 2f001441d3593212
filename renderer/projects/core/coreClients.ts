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
import { api, type Refusal } from '../../state/bridge.ts';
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
  constructor({ status, error, payload }: IpcAnswer) {
    super(error ?? 'Core refused.');
    const code = patchConflictOf(payload) ?? projectWorkspaceFailureCode(payload);
    this.refusal = {
      success: false,
      ...(code !== null && { code }),
      ...(status !== undefined && { status }),
      ...(error !== undefined && { error }),
    };
  }
}

function payloadOf(answer: IpcAnswer): unknown {
  if (!answer.success) throw new Refused(answer);
  return answer.payload;
}

/** What `useAnswer` and `useAction` take: a refusal in place of an error. */
export async function valueOrRefusal<T>(work: () => Promise<T>): Promise<T | Refusal> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof Refused) return error.refusal;
    return { success: false, error: error instanceof Error ? error.message : String(error) };
  }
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

async function readProject(projectId: string): Promise<ProjectWorkspaceHydrate> {
  const answer = await projectTransport(projectRoutes.hydrate.path({ projectId }));
  const held = context();
  if (!held) throw new Error('Authoritative ProductContext is unavailable.');
  return parseProjectWorkspaceHydrateResponse(answer, held);
}

let reading: { about: string; whole: Promise<ProjectWorkspaceHydrate> } | null = null;

/** The whole project, as it is now. All views of it ask at once when something changes, and share one answer. */
export function hydrateOf(projectId: string): Promise<ProjectWorkspaceHydrate> {
  const about = [projectId, projectChanges(), session.get().identity].join();
  if (reading?.about === about) return reading.whole;
  const whole = readProject(projectId).finally(() => {
    if (reading?.whole === whole) reading = null;
  });
  reading = { about, whole };
  return whole;
}
