/** The page's first steps, in an order that shows no wrong theme and leaves no moment for a dropped file to do harm. */
import './design/tokens.css';
import './design/fonts.css';
import './shell/shell.css';
import './graphics/graphics.css';
import './design/controls.css';
import './design/motion.css';
import './toast/toast.css';
import './accounts/accounts.css';
import './accountStatus/accountStatus.css';
import './tavrenSession/tavrenSession.css';
import './onboarding/onboarding.css';
import './accountsHub/accountsHub.css';
import './shell/titleBar.css';
import './assistant/assistant.css';
import './assistantRail/voice/voice.css';
import './mailbox/mailbox.css';
import './mailbox/threadList/threadList.css';
import './mailbox/conversation/conversation.css';
import './mailbox/folders/folders.css';
import './mailbox/triage/triage.css';
import './offlineOps/offlineOps.css';
import './commandBar/commandBar.css';
import './composer/composer.css';
import './settings/settings.css';
import './settings/contacts/contacts.css';
import './composer/editor/editor.css';
import './composer/recipients/recipients.css';
import { StrictMode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { readAccountsAhead } from './accountsHub/accountsHub.ts';
import { draftIdFromPopoutUrl } from '../shared/compose/popout.ts';
import { App } from './App.tsx';
import { applyAppearance } from './appearance.ts';
import { followDeeds } from './attendance.ts';
import { getBridge } from './bridge/bridge.ts';
import { typedAhead } from './composer/typedAhead.ts';
import { installDropNavigationGuard } from './dropGuard.ts';
import { ErrorBoundary } from './design/ErrorBoundary.tsx';
import { followSteps } from './focus.ts';
import { holdPresses } from './heldPress.ts';
import { readLaterParts } from './later.tsx';
import { isOfWords } from './mailbox/useMailboxKeys.ts';
import { ignoreUnseenClicks } from './secondClick.ts';
import { undoOnlyWhereWritten } from './ownUndo.ts';
import { askBeforeLeaving } from './unsavedWork.ts';

try {
  applyAppearance(getBridge().getAppearanceSync(), document.documentElement);
} catch {
  // The document and its styles start out dark; the next change of appearance corrects them.
}

installDropNavigationGuard(window);
ignoreUnseenClicks(window);
followSteps(document);
followDeeds(document);
typedAhead.followKeys(isOfWords);
holdPresses(document);
undoOnlyWhereWritten(document);
askBeforeLeaving(window);
// Whoever was writing in the letter types on while its own window opens.
if (draftIdFromPopoutUrl(location.href)) typedAhead.await();

const root = document.getElementById('root');
if (!root) throw new Error('#root not found');
const page = (
  <StrictMode>
    <ErrorBoundary label="Tavren Mail" fullPage>
      <App />
    </ErrorBoundary>
  </StrictMode>
);

let isDrawn = false;
function draw() {
  if (isDrawn) return;
  isDrawn = true;
  // At once, so that the first thing painted is the page and not an empty window.
  flushSync(() => createRoot(root!).render(page));
  // Once that is painted. In a window that nobody sees nothing is, and a part that could not be read is read when it is
  // needed.
  const readRest = () => void readLaterParts().catch(() => {});
  requestAnimationFrame(() => setTimeout(readRest));
  setTimeout(readRest, 1000);
}
// The mailboxes are mostly there before this script is, and the page need not be drawn without them first.
void readAccountsAhead().finally(draw);
setTimeout(draw);
