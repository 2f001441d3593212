/**
 * Core's isolated renderer, on an origin of its own. `stand-ins/electron` leads that origin to the gateway's port. A page
 * is reached only with a grant, and by the computer that it was given to.
 */

import { deviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { CORE_RENDERER_ORIGIN } from '../../../core-contracts/previews/origins.ts';
import {
  DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PATH,
  DESKTOP_PREVIEW_BOOTSTRAP_PATH,
  DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX,
  previewRoutes,
} from '../../../core-contracts/previews/routes.ts';
import { routes } from '../../../core-contracts/routes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { nodeIdOf } from '../device-node/devices.ts';
import { draftFrameOf } from '../runs/webpageScript.ts';
import { hex, iso } from '../server/accounts.ts';
import { anyone, notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';

/** What a browser asks of the renderer. */
const rendererRoutes = routes('gateway', {
  bootstrap: { methods: ['POST'], path: DESKTOP_PREVIEW_BOOTSTRAP_PATH },
  draftBootstrap: { methods: ['POST'], path: DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PATH },
  page: { methods: ['GET'], path: '/renderer/v1/pages/:conversionId' },
  workspacePage: { methods: ['GET'], path: `${DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX}:conversionId/embed` },
});

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data: https:; sandbox allow-scripts";
/** Scripts run only in a document that has some. */
const policyOf = (text: string) => (/<script\b/i.test(text) ? `${POLICY}; script-src 'unsafe-inline'` : POLICY);
const html = (text: string) =>
  new Reply(200, text, { 'content-type': 'text/html; charset=utf-8', 'content-security-policy': policyOf(text) });

export function rendererHandlers({ accounts, artifacts, devices, runs, clock }: Core) {
  const grants = new Map<string, { deviceId: string; html: string; expiresAt: number }>();
  const pages = new Map<string, { deviceId: string; html: string }>();
  function grantFor({ deviceId }: { deviceId: string }, page: string) {
    const grant = hex('preview_grant');
    const expiresAt = clock.now() + 60_000;
    grants.set(grant, { deviceId, html: page, expiresAt });
    return { grant, expiresAt: iso(expiresAt) };
  }
  function bootstrap({ body }: { body: JsonRecord }) {
    const { grant, deviceId } = body;
    const held = grants.get(String(grant));
    grants.delete(String(grant));
    const isTheirs = held && held.deviceId === deviceId && held.expiresAt > clock.now();
    if (!isTheirs) return refuse(403, 'preview_grant_invalid', 'This preview was not opened for you.');
    const id = hex('page');
    pages.set(id, held);
    return new Reply(303, '', { location: `${CORE_RENDERER_ORIGIN}/renderer/v1/pages/${id}` });
  }
  return [
    ...serve(deviceRoutes, accounts.signedIn, {
      rendererOrigin: () => ok({ type: 'artifact_preview.renderer.v1', rendererOrigin: CORE_RENDERER_ORIGIN }),
    }),
    ...serve(previewRoutes, devices.signed, {
      artifactLaunch({ account, device, body }) {
        const artifactId = String(body['artifactId']);
        const asked = artifacts.whole(artifactId, String(body['artifactVersionId']), account.userId);
        const version = asked && artifacts.lastGood(asked);
        const page = version?.files.findIndex(file => file.mimeType.startsWith('text/html')) ?? -1;
        if (!version) return notFound('artifact');
        if (page < 0) {
          return refuse(409, 'assistant_artifact_preview_not_ready', 'There is no preview yet.', {
            reason: 'raster_conversion_not_started',
          });
        }
        const { grant } = grantFor(device, version.contents[page]!);
        return ok({
          launch: {
            type: 'artifact_preview.device_launch.v1',
            rendererOrigin: CORE_RENDERER_ORIGIN,
            grant,
            bootstrapPath: DESKTOP_PREVIEW_BOOTSTRAP_PATH,
            method: 'POST',
            embedding: 'deny',
            deviceNodeId: nodeIdOf(device),
            binding: {
              domain: 'assistant',
              artifactId,
              deliveryId: hex('delivery'),
              artifactVersionId: version.version.artifactVersionId,
            },
          },
        });
      },
      artifactRevoke({ device }) {
        for (const [id, page] of pages) if (page.deviceId === device.deviceId) pages.delete(id);
        return ok();
      },
      /** As it is at that moment: only this computer's own viewer grows with it. */
      draftLaunch({ account, device, body }) {
        const { runId, conversationId, reference } = body;
        const run = runs.get(String(runId), account.userId);
        if (!run?.draft) return refuse(410, 'assistant_draft_closed', 'The draft is no longer active.');
        return ok({
          launch: {
            type: 'assistant_webpage_draft.device_launch.v1',
            profile: 'scripts_opaque_origin_v1',
            rendererOrigin: CORE_RENDERER_ORIGIN,
            bootstrapPath: DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PATH,
            method: 'POST',
            embedding: 'deny',
            deviceNodeId: nodeIdOf(device),
            runId,
            conversationId,
            reference,
            ...grantFor(device, run.draft.html),
          },
        });
      },
      draftFrame({ account, body }) {
        const run = runs.get(String(body['runId']), account.userId);
        if (run?.draft?.draftId !== body['draftId']) {
          return refuse(410, 'assistant_draft_closed', 'The draft is no longer active.');
        }
        return ok({ frame: draftFrameOf(run!, Number(body['afterSeq'])) });
      },
    }),
    ...serve(rendererRoutes, anyone, {
      bootstrap,
      draftBootstrap: bootstrap,
      page: ({ values }) => {
        const page = pages.get(values.conversionId);
        return page ? html(page.html) : notFound('page');
      },
      workspacePage: () => html('<!doctype html><title>Project</title><h1>The project runs</h1>'),
    }),
  ];
}
