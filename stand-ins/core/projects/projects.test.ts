import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ProductContext } from '../../../core-adapter/core-access/productContext.ts';
import {
  type ClientTransport,
  createCommandBusEditingClient,
} from '../../../core-adapter/projects/commandBusEditingClient.ts';
import { parseCommandBusPatchConflict } from '../../../core-adapter/projects/commandBusPatch.ts';
import { parseProjectWorkspaceListResponse } from '../../../core-adapter/projects/projectWorkspace.ts';
import { parseProjectWorkspaceArtifactAdoptionResponse } from '../../../core-adapter/projects/projectWorkspaceArtifactAdoption.ts';
import { createProjectWorkspaceClient } from '../../../core-adapter/projects/projectWorkspaceClient.ts';
import { parseProjectWorkspaceHydrateResponse } from '../../../core-adapter/projects/projectWorkspaceHydrate.ts';
import { parseProjectWorkspaceConversationPromotionResponse } from '../../../core-adapter/projects/projectWorkspacePromotion.ts';
import { accountRoutes } from '../../../core-contracts/account/routes.ts';
import { commandRoutes } from '../../../core-contracts/commands/routes.ts';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createLocalCore } from '../localCore.ts';
import { createTestDesktop } from '../testDesktop.ts';
import { sha256 } from './projects.ts';

/** The application's own clients, on this Core. */
async function setUp(t: TestContext) {
  const clock = new TestClock();
  const core = await createLocalCore({ clock });
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  await desktop.register();
  const route = accountRoutes.productContext;
  const context: ProductContext = (await desktop.ask(route, route.path())).body.productContext;
  const transport: ClientTransport = async (path, { method, ...more } = { method: 'GET' } as never) => {
    const { status, body } = await desktop.ask(commandRoutes.fileTree, path, { method, ...more });
    if (status >= 400) throw Object.assign(new Error(body.error.code), { details: body.error.details });
    return body;
  };
  const bus = createCommandBusEditingClient({ transport, basePath: '/v1/commands', context: () => context });
  const client = createProjectWorkspaceClient({ transport });
  const { importFolder } = signedDeviceRoutes;
  async function importFiles(files: Record<string, string>, truncated = false) {
    const entries = Object.entries(files).map(([path, content]) => ({
      path,
      byteSize: Buffer.byteLength(content),
      contentHash: sha256(content),
      mediaType: 'text/plain',
      encoding: 'utf8',
      content,
    }));
    const manifest = { fileCount: entries.length, totalBytes: 0, ignoredCount: 0, truncated };
    const { body } = await desktop.signed(importFolder, importFolder.path(), {
      title: 'Garden',
      rootLabel: 'garden',
      rootPathDigest: 'a'.repeat(64),
      deviceId: desktop.deviceId,
      manifest,
      files: entries,
    });
    return body;
  }
  const hydrate = async (projectId: string) =>
    parseProjectWorkspaceHydrateResponse(await transport(projectRoutes.hydrate.path({ projectId })), context);
  const confirm = async (made: Awaited<ReturnType<typeof bus.editPlan>>) => {
    const { planId } = made.plan;
    const path = commandRoutes.approvalReview.path({ approvalReviewKind: 'command_plan', approvalReviewId: planId });
    const { review } = (await transport(path)) as { review: { binding: { bindingDigest: string } } };
    return bus.confirm(made.command, made.plan, { reviewDigest: review.binding.bindingDigest });
  };
  return { clock, core, desktop, context, transport, bus, client, importFiles, hydrate, confirm };
}

test('a folder and its project are edited on both sides, and nothing is lost', async t => {
  const { bus, importFiles, hydrate, confirm, context, transport } = await setUp(t);
  const { project } = await importFiles({ 'plan.md': 'Sow\n', 'old.md': 'x' });
  const { projectId } = project;
  const projects = parseProjectWorkspaceListResponse(await transport(projectRoutes.list.path({ limit: 100 })), context);
  assert.deepEqual(
    projects.map(one => one.title),
    ['Garden'],
  );
  const [, found] = await bus.fileTree(projectId);
  assert.deepEqual(
    (await bus.search(projectId, 'SOW')).map(one => [one.relativePath, one.line]),
    [['plan.md', 1]],
  );

  const patch = (find: string, replace: string, before: string) => ({
    intent: 'Plan the spring',
    projectId,
    operations: [
      {
        effect: 'patch' as const,
        relativePath: 'plan.md',
        patch: { baseContentHash: sha256(before), hunks: [{ find, replace }] },
      },
    ],
  });
  // The answer was lost: the same request again makes no second plan.
  const made = await bus.editPlan(patch('Sow', 'Sow peas', 'Sow\n'), 'key');
  const again = await bus.editPlan(patch('Sow', 'Sow peas', 'Sow\n'), 'key');
  assert.deepEqual([again.replayed, again.plan.planId], [true, made.plan.planId]);
  await assert.rejects(bus.editPlan(patch('Sow', 'Sow beans', 'Sow\n'), 'key'), /idempotency_conflict/);
  assert.equal((await confirm(made)).lifecycle, 'succeeded');

  const cut = (await importFiles({ 'old.md': 'x' }, true)).import.counts;
  assert.deepEqual([cut.deleted, cut.preserved], [0, 1]);
  const synced = await importFiles({ 'plan.md': 'Sow\nWater\n' });
  assert.deepEqual(synced.import.conflicts, [{ relativePath: 'plan.md', kind: 'both_changed' }]);
  const { counts } = synced.import;
  assert.deepEqual([counts.deleted, counts.conflicts, synced.import.createdProject], [1, 1, false]);
  const files = await bus.fileTree(projectId);
  const texts = await Promise.all(
    files.map(async ({ fileId, relativePath }) => {
      const { data } = await bus.readFile(projectId, fileId!);
      return [relativePath, Buffer.from(data, 'base64').toString()];
    }),
  );
  assert.deepEqual(texts, [
    ['plan.md', 'Sow peas\n'],
    ['plan (garden).md', 'Sow\nWater\n'],
  ]);
  assert.equal((await importFiles({ 'plan.md': 'Sow\nWater\n' })).import.counts.preserved, 1);

  await assert.rejects(
    bus.editPlan(patch('Dig', 'Rest', 'Sow peas\n'), 'other'),
    (error: Error & { details: unknown }) => {
      assert.equal(parseCommandBusPatchConflict(error.details)?.kind, 'find_not_found');
      return true;
    },
  );
  const late = await bus.editPlan(patch('peas', 'beans', 'Sow peas\n'), 'late');
  const sooner = await bus.editPlan(patch('peas', 'corn', 'Sow peas\n'), 'sooner');
  await confirm(sooner);
  assert.equal((await confirm(late)).lifecycle, 'conflicted');

  const { checkpoints, project: now } = await hydrate(projectId);
  const [first] = checkpoints;
  const back = { projectId, checkpointId: first!.checkpointId };
  const stale = { ...back, expectedHeadCheckpointId: first!.checkpointId };
  await assert.rejects(bus.restoreCheckpoint(stale, 'r1'), /checkpoint_conflict/);
  const restore = { ...back, expectedHeadCheckpointId: now.headCheckpointId };
  const done = await bus.restoreCheckpoint(restore, 'r2');
  assert.deepEqual([done.restoredFileCount, done.deletedFileCount, done.replayed], [2, 1, false]);
  assert.equal((await bus.restoreCheckpoint(restore, 'r2')).replayed, true);
  assert.equal((await bus.readFile(projectId, found!.fileId!)).byteLength, 1);
});

test('a conversation becomes a project, takes an artifact in, and is shown', async t => {
  const { clock, core, desktop, context, transport, bus, client, hydrate, confirm } = await setUp(t);
  const [chat] = core.conversations.of(core.people.user.userId);
  const { conversationId } = chat!;
  const source = { conversationId };
  const promote = async () => {
    const body = JSON.stringify({ title: 'House', source, importMode: 'empty', idempotencyKey: 'k' });
    const answer = await transport(projectRoutes.promote.path(), { method: 'POST', headers: {}, body });
    return parseProjectWorkspaceConversationPromotionResponse(answer, context, source);
  };
  const { project, replayed } = await promote();
  assert.deepEqual([replayed, (await promote()).replayed], [false, true]);
  const { projectId } = project;

  const version = { artifactId: 'a1', artifactVersionId: 'v1', title: 'Floor plan', artifactKind: 'document' };
  const files = [{ filePath: 'plan.md', mimeType: 'text/markdown', content: '# Plan' }];
  core.artifacts.commit({ runId: 'r1', conversationId } as never, { ...version, files }, new Date().toISOString());
  const adopt = async () => {
    const body = JSON.stringify({ artifactId: 'a1', artifactVersionId: 'v1' });
    const path = projectRoutes.adoptArtifact.path({ projectId });
    return parseProjectWorkspaceArtifactAdoptionResponse(await transport(path, { method: 'POST', headers: {}, body }));
  };
  const { confirmation, status } = await adopt();
  assert.equal(status, 'awaiting_confirmation');
  const { command, plan } = await bus.hydrate(confirmation!.commandId);
  assert.equal(plan!.confirmationChallenge, confirmation!.confirmationChallenge);
  await confirm({ replayed: false, command, plan: plan! });
  // Only the same request moves it on.
  assert.deepEqual([(await adopt()).status, (await adopt()).status], ['staging', 'adopted']);
  assert.deepEqual((await adopt()).paths, ['generated/floor-plan/plan.md']);

  const path = projectRoutes.previewSession.path({ projectId });
  const { previewSession } = (await transport(path, { method: 'POST', headers: {}, body: '{}' })) as {
    previewSession: { previewSessionId: string };
  };
  const started = await client.bindRuntime(projectId, previewSession.previewSessionId);
  assert.deepEqual([started.actions.canEmbed, started.timings?.launchReadyAt], [false, null]);
  await clock.advance(1_000);
  const runtime = (await hydrate(projectId)).runtimeBindings[0]!;
  assert.match((await client.createProxyGrant(runtime)).embedUrl, /^https:/);
  const { generation, fence, revision, runtimeBindingId } = runtime;
  const stopped = await client.stopRuntime(projectId, runtimeBindingId, { generation, fence, revision });
  assert.equal(stopped.lifecycle, 'stopped');
  await assert.rejects(client.restartRuntime(projectId, runtimeBindingId, { generation, fence, revision }), /stale/);
  await assert.rejects(client.createProxyGrant(stopped), { message: 'Project Workspace preview is unavailable.' });
  assert.equal((await client.runtimeLogs(projectId, runtimeBindingId, 2)).entries[0]?.message, 'Stopped');

  await desktop.login(core.people.admin);
  await assert.rejects(hydrate(projectId), /not_found/);
});
