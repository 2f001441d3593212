// The order matters: the page looks for the main process while it loads.
import './sceneApi.ts';
import '../main.tsx';
import './madeUpViews.tsx';
