/**
 * The routes that Core added after the run contract of this build was pinned. A run takes them through the same steps
 * as a route that the contract knows: the decision, then the start of a provider.
 * `ASSISTANT_DOCUMENT_OPERATION`, and the id and texts of the start of a project edit's provider, are assumed.
 */

/** The ten keys of a provider start, except the two that name the model. */
export interface ProviderStart {
  readonly stepId: string;
  readonly phase: 'provider';
  readonly status: 'started';
  readonly publicTitle: string;
  readonly publicDetail: string;
  readonly safeCode: string;
  readonly order: 0;
  readonly eventSeq: 0;
}

export interface AdditiveRoute {
  readonly route: string;
  readonly operation: string;
  /** Null where the provider starts with a step of the pinned contract. */
  readonly providerStart: ProviderStart | null;
}

const providerStart = <const Id extends string>(
  stepId: Id,
  texts: Pick<ProviderStart, 'publicTitle' | 'publicDetail' | 'safeCode'>,
) => ({ stepId, phase: 'provider', status: 'started', ...texts, order: 0, eventSeq: 0 }) as const;

export const ASSISTANT_DOCUMENT_ROUTE = 'document_create';
export const ASSISTANT_DOCUMENT_OPERATION = 'document.create';
export const ASSISTANT_DOCUMENT_PROVIDER_STEP_ID = 'provider.document_generation.started';

export const ASSISTANT_DESKTOP_CONTROL_ROUTE = 'desktop_control';
export const ASSISTANT_DESKTOP_CONTROL_OPERATION = 'desktop.control';
export const ASSISTANT_DESKTOP_CONTROL_PROVIDER_STEP_ID = 'provider.desktop_control.started';

export const ASSISTANT_PROJECT_EDIT_ROUTE = 'project_edit';
export const ASSISTANT_PROJECT_EDIT_OPERATION = 'project.edit';
export const ASSISTANT_PROJECT_EDIT_PROVIDER_STEP_ID = 'provider.project_edit.started';

export const ASSISTANT_KERNEL_ROUTE = 'kernel';
const ASSISTANT_KERNEL_OPERATION = 'kernel.run';

export const ADDITIVE_ROUTES = {
  document: {
    route: ASSISTANT_DOCUMENT_ROUTE,
    operation: ASSISTANT_DOCUMENT_OPERATION,
    providerStart: providerStart(ASSISTANT_DOCUMENT_PROVIDER_STEP_ID, {
      publicTitle: 'Document generation started',
      publicDetail: 'VeskBrell is generating a structured document outline.',
      safeCode: 'document_generation_provider_started',
    }),
  },
  desktop: {
    route: ASSISTANT_DESKTOP_CONTROL_ROUTE,
    operation: ASSISTANT_DESKTOP_CONTROL_OPERATION,
    providerStart: providerStart(ASSISTANT_DESKTOP_CONTROL_PROVIDER_STEP_ID, {
      publicTitle: 'Desktop control started',
      publicDetail: 'VeskBrell is preparing confirmable steps on your paired desktop.',
      safeCode: 'desktop_control_provider_started',
    }),
  },
  projectEdit: {
    route: ASSISTANT_PROJECT_EDIT_ROUTE,
    operation: ASSISTANT_PROJECT_EDIT_OPERATION,
    providerStart: providerStart(ASSISTANT_PROJECT_EDIT_PROVIDER_STEP_ID, {
      publicTitle: 'Project edit started',
      publicDetail: 'VeskBrell is planning the changes to your project.',
      safeCode: 'project_edit_provider_started',
    }),
  },
  kernel: { route: ASSISTANT_KERNEL_ROUTE, operation: ASSISTANT_KERNEL_OPERATION, providerStart: null },
} as const satisfies Record<string, AdditiveRoute>;

/** The one operation of each additive route. */
export const ADDITIVE_CONVERSATION_ROUTES: Readonly<Record<string, string>> = Object.fromEntries(
  Object.values(ADDITIVE_ROUTES).map(({ route, operation }) => [route, operation]),
);

/** Provider starts that move a run's status: one that does not read must fail the run and not be passed over. */
export const ADDITIVE_PROVIDER_STEP_IDS = [
  ASSISTANT_DOCUMENT_PROVIDER_STEP_ID,
  ASSISTANT_DESKTOP_CONTROL_PROVIDER_STEP_ID,
  ASSISTANT_PROJECT_EDIT_PROVIDER_STEP_ID,
] as const;

/** The start of a web search in the words that the pinned contract fixes for it. */
export const PINNED_WEB_SEARCH_START = providerStart('provider.web_search.started', {
  publicTitle: 'Web search started',
  publicDetail: 'Vesk Core is retrieving public sources for a cited answer.',
  safeCode: 'web_search_provider_started',
});
