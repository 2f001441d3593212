/** Runs in every page that the secure preview shows, before the page's own scripts and apart from them. */
import { ipcRenderer } from 'electron';
import { installVeskLiveSurfaceSelection } from './selection/selectionBridge.ts';

installVeskLiveSurfaceSelection(ipcRenderer);
