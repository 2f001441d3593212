import { lazy } from 'react';
import { projectFolderFactsOf } from '../../core-adapter/projects/projectFolderContracts.ts';
import {
  ASSISTANT_RUN_PREVIEW_SERVICE_NOT_NEEDED_STEP_ID as NOT_NEEDED,
  ASSISTANT_RUN_PREVIEW_SERVICE_PROPOSED_STEP_ID as PROPOSED,
} from '../../core-contracts/run-step-facts/previewService.ts';
import { own } from '../../shared/reading/read.ts';
import { FolderIcon, GlobeIcon, ListIcon, TerminalIcon } from '../design/icons.tsx';
import { ToolsPlace } from '../page/InTools.tsx';
import type { Offers } from '../page/slots.ts';
import { closePreview as closeSecurePreview } from '../previews/shownPreview.ts';
import { besideRef } from '../runner/folders/chooseFolder.ts';
import { outdatedFolders } from '../runner/folders/outdated.ts';
import { ChangedFiles } from './changes/ChangedFiles.tsx';
import { changeWords } from './changes/changeWords.ts';
import { cloudWords } from './cloud/cloudWords.ts';
import { filesWords } from './files/filesWords.ts';
import { showInViewer } from './files/inViewer.ts';
import { shownFileOf } from './files/shownFile.ts';
import { previewWords } from './preview/previewWords.ts';
import './planAsks.ts';
import { conversations } from '../state/stores.ts';
import { projectsWords } from './parts/projectsWords.ts';
import { closePreview, linkOf } from './preview/shownPreview.ts';
import { programWords } from './programs/programWords.ts';
import { RunOutput } from './programs/RunOutput.tsx';
import { projectIdOf } from './source/source.ts';

const isPreviewServiceStep = (stepId: unknown) => stepId === PROPOSED || stepId === NOT_NEEDED;

export const offers: Offers = {
  places: [
    {
      id: 'projects',
      icon: FolderIcon,
      words: projectsWords.projects,
      badge: () => outdatedFolders.get().rootIds.length,
      watch: outdatedFolders.subscribe,
      Page: lazy(() => import('./ProjectsPage.tsx')),
    },
  ],
  views: [
    {
      kind: 'files',
      icon: FolderIcon,
      wish: 560,
      title: ref => shownFileOf(ref)?.path.split('/').at(-1) ?? filesWords.files,
      Body: lazy(async () => ({ default: (await import('./files/FilesView.tsx')).FilesView })),
      add: { at: 1, words: filesWords.files, of: 'project', ref: besideRef },
      close: of => showInViewer(of, null),
    },
    {
      kind: 'changes',
      icon: ListIcon,
      wish: 640,
      title: () => changeWords.changes,
      Body: lazy(async () => ({ default: (await import('./changes/ChangesView.tsx')).ChangesView })),
      Tools: ToolsPlace,
      add: {
        at: 2,
        words: changeWords.add,
        of: 'project',
        End: lazy(async () => ({ default: (await import('./changes/ChangedCount.tsx')).ChangedCount })),
        ref: besideRef,
      },
    },
    {
      kind: 'preview',
      icon: GlobeIcon,
      wish: 560,
      title: ref => URL.parse(linkOf(ref) ?? '')?.host || previewWords.preview,
      Body: lazy(async () => ({ default: (await import('./preview/PreviewView.tsx')).PreviewView })),
      Tools: lazy(async () => ({ default: (await import('./preview/PreviewTools.tsx')).PreviewTools })),
      add: { at: 4, words: previewWords.preview, of: 'project', ref: besideRef },
      // Nothing stays of what the page kept.
      close(ref) {
        closePreview(ref);
        const projectId = projectIdOf(ref);
        if (projectId !== null) closeSecurePreview({ mode: 'workspace', projectId });
      },
    },
    {
      kind: 'output',
      icon: TerminalIcon,
      wish: 640,
      title: () => programWords.output,
      Body: lazy(async () => ({ default: (await import('./programs/OutputView.tsx')).OutputView })),
    },
    {
      kind: 'project-plan',
      icon: ListIcon,
      wish: 640,
      title: () => cloudWords.changes,
      Body: lazy(async () => ({ default: (await import('./cloud/PlanView.tsx')).PlanView })),
    },
  ],
  artifactParts: [
    {
      id: 'adopt',
      Fact: lazy(async () => ({ default: (await import('./cloud/AdoptArtifact.tsx')).AdoptedFact })),
      Rows: lazy(async () => ({ default: (await import('./cloud/AdoptArtifact.tsx')).AdoptRow })),
    },
  ],
  chatActions: [
    {
      id: 'promote',
      group: 'becomes',
      words: cloudWords.promote,
      run: chat => void import('./cloud/promote.tsx').then(({ askForProject }) => askForProject(chat)),
      isThere: chat => conversations.get().list?.some(one => one.id === chat && !one.projectId) ?? false,
      watch: conversations.subscribe,
    },
  ],
  answerParts: [
    { id: 'run-output', isIn: () => true, Part: RunOutput },
    {
      id: 'preview-service',
      isIn: run => run.events.some(({ payload }) => isPreviewServiceStep(own(payload, 'stepId'))),
      Part: lazy(async () => ({ default: (await import('./preview/PreviewService.tsx')).PreviewService })),
    },
    {
      id: 'next-previews',
      isIn: run =>
        run.events.some(({ payload }) => own(payload, 'nextActions') !== undefined) &&
        !run.events.some(({ payload }) => isPreviewServiceStep(own(payload, 'stepId'))),
      Part: lazy(async () => ({ default: (await import('./preview/NextPreviews.tsx')).NextPreviews })),
    },
    {
      id: 'project-folder',
      isIn: run => run.status === 'succeeded' && projectFolderFactsOf(run.events) !== null,
      Part: lazy(async () => ({ default: (await import('./FolderAsk.tsx')).FolderAsk })),
    },
    { id: 'changed-files', isIn: () => true, Part: ChangedFiles },
  ],
};
