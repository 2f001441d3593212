import { createRoot } from 'react-dom/client';
import './design/tokens.css';
import './design/base.css';
import { App } from './App.tsx';
import { giveFocusBack } from './design/openerNow.ts';
import { describeError, reportUncaughtErrors, withoutRepeats } from './errors/errorReports.ts';
import { copyInLight } from './page/copyInLight.ts';
import { keepCaret } from './page/keepCaret.ts';
import { ignoreStrayPresses } from './page/strayPresses.ts';
// The sign-in page has links too.
import './page/linkPlace.ts';
import { api } from './state/bridge.ts';
import { startStores } from './state/stores.ts';
import { startUpdates } from './updates/updates.ts';

const report = withoutRepeats(one => api.reportRendererError(one));
reportUncaughtErrors(window, report);
ignoreStrayPresses(document);
keepCaret(document);
copyInLight(document);
giveFocusBack(document);
startStores();
startUpdates();
// All that holds something back for a moment hands it over when the page is hidden or ends.
api.window.onQuitting(() => {
  dispatchEvent(new Event('pagehide'));
  void api.window.putAway();
});

createRoot(document.getElementById('root')!, {
  // The boundary that caught it has reported it.
  onCaughtError: () => {},
  onUncaughtError: error => report({ kind: 'boundary', scope: 'root', ...describeError(error) }),
}).render(<App />);
