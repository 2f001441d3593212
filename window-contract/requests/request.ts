/**
 * One row for each request that the window may send: how its arguments are read, and for whom types it, what is asked
 * and answered. Bridge, handlers and tests share the rows, so none of them can drift from the others.
 */
import type { Read, Reader } from '../../shared/reading/read.ts';
import { optional, refuse } from '../../shared/reading/read.ts';
import { any } from '../../shared/reading/values.ts';

export interface RequestRow<Asked extends unknown[], Given extends unknown[], Answer> {
  /** The arguments as the handler gets them; undefined refuses the request. */
  readArguments(sent: readonly unknown[]): Given | undefined;
  /** The page's promise rejects when the handler fails; else it is answered `{success: false, error}`. */
  readonly rejects?: boolean;
  /** Its subject admits the sender once more, by a guard of its own. */
  readonly guarded?: boolean;
  /** What bad arguments are answered, where their subject has words of its own for them. */
  readonly refusal?: NoInfer<Answer>;
  /** Only types: what the page passes, and what it is answered. */
  readonly asked?: Asked;
  readonly answer?: Answer;
}

/**
 * An argument that its handler reads, because a bad one has an answer of its own and differs from a missing one. Where it
 * does not, `orNull` and `or` around a reader leave the answer to the handler as well.
 */
export const unread = optional(any);

/** The most bytes that a page passes at once. */
const BYTE_ARRAY_MAX = 1024 * 1024;

/** An argument of bytes, such as a piece of a file. */
export const byteArray =
  (max = BYTE_ARRAY_MAX): Reader<Uint8Array> =>
  (value, issues) =>
    value instanceof Uint8Array && value.byteLength <= max ? value : refuse(issues);

type Given<R extends readonly Reader<unknown>[]> = {
  [K in keyof R]: R[K] extends { readonly omits: true } ? Read<R[K]> | undefined : Read<R[K]>;
};

/** `request<[id: string], Answer>()(text(512))`: one reader for each argument, in order; further arguments are ignored. */
export const request =
  <Asked extends unknown[], Answer>() =>
  <const R extends readonly Reader<unknown>[]>(...readers: R): RequestRow<Asked, [...Given<R>], Answer> => ({
    readArguments(sent) {
      const given: unknown[] = [];
      for (const [at, read] of readers.entries()) {
        const value = sent[at];
        const got = value === undefined && read.omits ? undefined : read(value);
        if (got === undefined && !(value === undefined && read.omits)) return undefined;
        given.push(got);
      }
      return given as [...Given<R>];
    },
  });

/** A request whose page passes just what its readers give. */
export const plainRequest =
  <Answer>() =>
  <const R extends readonly Reader<unknown>[]>(...readers: R): RequestRow<[...Given<R>], [...Given<R>], Answer> =>
    request<[...Given<R>], Answer>()(...readers);

/** For requests whose subject answers bad arguments in words of its own. */
export const refusedWith = <Asked extends unknown[], Given extends unknown[], Answer>(
  refusal: NoInfer<Answer>,
  row: RequestRow<Asked, Given, Answer>,
): RequestRow<Asked, Given, Answer> => ({ ...row, refusal });

/** For requests whose answer has no room for a failure: a yes, a word. `request.test.ts` asks for it. */
export const rejectingRequest = <Row extends object>(row: Row): Row & { readonly rejects: true } => ({
  ...row,
  rejects: true,
});

/** For requests that alter what may run or be written on this computer: without their guard nobody is admitted. */
export const guardedRequest = <Row extends object>(row: Row): Row & { readonly guarded: true } => ({
  ...row,
  guarded: true,
});

/** What a request answers that reaches Core, or that can fail. It never throws across the bridge. */
export interface IpcAnswer<Payload = unknown> {
  success: boolean;
  status?: number;
  payload?: Payload;
  error?: string;
  code?: string;
  retryAfterMs?: number;
  /** It failed here, and may have been done all the same: the answer of Core or the Runner was lost. */
  unclear?: true;
}

/** What a request answers that gives its result itself, when it fails. */
export interface Refusal {
  success: false;
  error?: string;
  code?: string;
  status?: number;
  retryAfterMs?: number;
  unclear?: true;
}

/** A refusal by its code, which is also what it says where nobody has written a sentence. */
export const refusal = (code: string, error = code): Refusal & { code: string; error: string } => ({
  success: false,
  error,
  code,
});

export type AskedArguments<Row> = Row extends { readonly asked?: infer A extends unknown[] } ? A : never;
export type Answer<Row> = Row extends { readonly answer?: infer A } ? A : never;
export type Arguments<Row> = Row extends { readArguments(sent: readonly unknown[]): infer G | undefined }
  ? G extends unknown[]
    ? G
    : never
  : never;
