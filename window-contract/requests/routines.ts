/** What Core does for the person at set times, and work that moves between their devices. */
import { type Routine, type RoutineDraft, readRoutineDraft } from '../../core-adapter/tasks/routines.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { idOrNull, recordOrNone, routed } from './arguments.ts';
import { plainRequest, type Refusal, request } from './request.ts';

export type RoutineListAnswer = { success: true; routines: Routine[] } | (Refusal & { routines: Routine[] });
/** Null when Core's answer names no routine. */
export type RoutineAnswer = { success: true; routine: Routine | null } | Refusal;

/** As Core sent it. */
export type ContinuityStatusAnswer = { success: true; status: JsonRecord } | Omit<Refusal, 'status'>;
export type HandoffAnswer = { success: true; handoff: unknown; claimed: boolean } | Refusal;

export const routineRequests = {
  'routines:list': request<[], RoutineListAnswer>()(),
  'routines:create': plainRequest<RoutineAnswer>()(readRoutineDraft),
  /** `enabled` alone pauses it or lets it go on. */
  'routines:update': request<[routineId: string, patch: RoutineDraft], RoutineAnswer>()(idOrNull, readRoutineDraft),
  'routines:remove': request<[routineId: string], { success: true } | Refusal>()(idOrNull),
  'routines:runNow': request<[routineId: string], { success: true; run: JsonRecord } | Refusal>()(idOrNull),
  /** Adds to an answer that is being worked on, and looks at what works on it. 404 where Core does not offer that. */
  'orchestrator:request': routed(),
  'continuity:getStatus': request<[], ContinuityStatusAnswer>()(),
  /** What is handed over is Core's to read. */
  'continuity:createHandoff': request<[payload?: JsonRecord], HandoffAnswer>()(recordOrNone),
  'continuity:claimHandoff': request<[handoffId: string, deviceId?: string], HandoffAnswer>()(idOrNull, idOrNull),
};
