import { createHash } from 'node:crypto';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import {
  UI_COMPONENT_DATA_TYPE,
  UI_COMPONENT_EXPORT_LIST_TYPE,
  UI_COMPONENT_EXPORT_TRANSFORM,
  UI_COMPONENT_EXPORT_TYPE,
  UI_COMPONENT_STATE_TYPE,
} from '../../../core-contracts/ui-components/values.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { Run } from '../runs/run.ts';
import { iso } from '../server/accounts.ts';
import { notFound, Reply, serve } from '../server/handlers.ts';
import { runComponents } from './runComponents.ts';
import { DATASETS } from './samples.ts';

interface Shown {
  componentId: string;
  component: { title: string; component: string; dataRef?: { kind: string; ref?: string } };
}
const held = ({ events }: Run, componentId: string) =>
  ([runComponents(events)['uiComponents'] ?? []].flat() as Shown[]).find(one => one.componentId === componentId)
    ?.component;

/** Keeps what the user ticked in components. */
export function componentHandlers({ accounts, runs, clock, records, artifacts }: Core) {
  const tools = records.listed<JsonRecord>('saved-tools');
  const toolsOf = (runId: string, componentId: string) =>
    tools.all().filter(one => one['runId'] === runId && one['componentId'] === componentId);

  return serve(runRoutes, accounts.signedIn, {
    uiComponentData({ account, values: { runId, componentId } }) {
      const run = runs.get(runId, account.userId);
      const component = run && held(run, componentId);
      if (!component) return notFound('component');
      const { dataRef = null } = component;
      const about = { type: UI_COMPONENT_DATA_TYPE, runId, componentId, dataRef };
      const rows = DATASETS.get(dataRef?.ref ?? '');
      return new Reply(
        200,
        rows
          ? { ...about, status: 'available', format: 'rows', rows, truncated: false }
          : { ...about, status: 'unavailable', reasonCode: 'not_found' },
      );
    },
    uiComponentExports({ account, values: { runId, componentId } }) {
      const run = runs.get(runId, account.userId);
      if (!run || !held(run, componentId)) return notFound('component');
      return new Reply(200, {
        type: UI_COMPONENT_EXPORT_LIST_TYPE,
        runId,
        componentId,
        exports: toolsOf(runId, componentId),
      });
    },
    uiComponentExport({ account, body, values: { runId, componentId } }) {
      const run = runs.get(runId, account.userId);
      const component = run && held(run, componentId);
      if (!component) return notFound('component');
      const { title, component: kind } = component;
      const content = toolPage(title, body['values']);
      const contentDigest = createHash('sha256').update(content).digest('hex');
      const exportId = `tool_${createHash('sha256').update(`${componentId} ${content}`).digest('hex').slice(0, 32)}`;
      const earlier = tools.get(exportId);
      const ids = { artifactId: `${exportId}_artifact`, artifactVersionId: `${exportId}_version` };
      const fileName = `${title}.html`;
      const files = [{ filePath: fileName, mimeType: 'text/html; charset=utf-8', content }];
      const createdAt = iso(clock.now());
      if (!earlier) artifacts.commit(run.run, { ...ids, title, artifactKind: 'web_page', files }, createdAt);
      const place = { category: 'web_page', categoryDir: 'Web pages', fileName };
      const byteLength = Buffer.byteLength(content);
      const tool = earlier ?? {
        type: UI_COMPONENT_EXPORT_TYPE,
        exportId,
        runId,
        componentId,
        componentKind: kind,
        title,
        ...ids,
        fileName,
        contentType: 'text/html; charset=utf-8',
        contentDigest,
        byteLength,
        selfContained: true,
        stateRevision: 0,
        scripts: [
          {
            role: 'runtime',
            sha256: contentDigest,
            integrity: `sha256-${Buffer.from(contentDigest, 'hex').toString('base64')}`,
          },
        ],
        provenance: { kind: 'user', inputs: [runId], transforms: [UI_COMPONENT_EXPORT_TRANSFORM] },
        createdAt,
      };
      tools.put(exportId, tool);
      const deliverable = {
        ...ids,
        ...place,
        contentType: 'text/html',
        contentDigest,
        byteLength,
        selfContained: true,
      };
      const destination = { rootKind: 'artifacts_library', ...place, onNameTaken: 'rename_file' };
      const { deviceNodeId } = body;
      const instruction = deviceNodeId
        ? { location: 'artifacts_library', deviceNodeId, destination, deliverable }
        : null;
      return new Reply(200, { ...tool, instruction, replay: earlier !== undefined });
    },
    uiComponentState({ account, method, body, values: { runId, componentId } }) {
      const run = runs.get(runId, account.userId);
      if (!run || !held(run, componentId)) return notFound('component');
      const stored = run.componentStates?.find(one => one['componentId'] === componentId);
      const nothing = { type: UI_COMPONENT_STATE_TYPE, runId, componentId, revision: 0, state: null, byteLength: 0 };
      if (method === 'GET') return new Reply(200, stored ?? { ...nothing, updatedAt: null });
      const next = {
        ...nothing,
        revision: Number(stored?.['revision'] ?? 0) + 1,
        state: body['state'],
        byteLength: Buffer.byteLength(JSON.stringify(body['state'])),
        updatedAt: iso(clock.now()),
      };
      runs.keepComponentState(run, next);
      return new Reply(200, next);
    },
  });
}

const toolPage = (title: string, values: unknown) =>
  `<!doctype html><html><head><meta charset="utf-8"><title>${title}</title></head><body><h1>${title}</h1><script>document.body.append(${JSON.stringify(JSON.stringify(values ?? {}))})</script></body></html>`;
