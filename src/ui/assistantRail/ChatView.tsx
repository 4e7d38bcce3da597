/** The chat with Tavren. What it says is text, whatever stands in it. */
import { memo, useEffect, useRef, useState, useSyncExternalStore, type FormEvent, type Ref } from 'react';
import type { ChatTurn } from '../../../bridge/assistant.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Button, IconButton } from '../design/Button.tsx';
import { moveFocus } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import { RememberRefusal } from '../tavrenSession/RememberMeField.tsx';
import { signInToTavren } from '../tavrenSession/OpenTavrenAccount.tsx';
import { useSignOut } from '../tavrenSession/SignOut.tsx';
import { tavrenSession, useTavrenSession } from '../tavrenSession/tavrenSession.ts';
import { createTavrenChat, type ChatState } from './chat.ts';
import { goOnInRail } from './railPlace.ts';

/**
 * Keyed by each reason the chat can give, so a new one doesn't compile until it has a sentence.
 */
const MISSING: Record<NonNullable<ChatState['missing']>, string> = {
  all: 'Your last conversation could not be restored on this device. This is a new one.',
  earlier: 'Earlier messages in this conversation aren’t on this device.',
};

export interface ChatViewProps {
  /**
   * Changes the wording and nothing else: one can send while it is false.
   */
  isSessionUsable: boolean;
  /**
   * Goes before `isSessionUsable`: once the session has ended, the note offers to sign in again
   * instead of speaking of doubt.
   */
  hasEnded: boolean;
  /** `isLeft` from before somebody has signed in. */
  typed: { text: string; isLeft: boolean };
  /**
   * Also called with an empty text once a message is taken. TavrenPanel answers by setting
   * `isLeft` to false, so what is typed from then on shows even in an empty chat.
   */
  onType(text: string): void;
}

export function ChatView({ isSessionUsable, hasEnded, typed, onType }: ChatViewProps) {
  // Made in the initialiser, so there is one chat for as long as the view is mounted. Created in
  // the body, it would be a new one at each render, and the turns would be lost.
  const [chat] = useState(() => createTavrenChat(getBridge()));
  // What attend returns is run by React as the clean-up when the view goes.
  useEffect(() => chat.attend(), [chat]);
  const { turns, tools, isSending, waiting, isRestored, missing, unanswered } = useSyncExternalStore(
    chat.subscribe,
    chat.snapshot,
  );
  const { rememberError } = useTavrenSession();
  const signOut = useSignOut(tavrenSession);
  const inputRef = useRef<HTMLInputElement>(null);
  const logRef = useRef<HTMLDivElement>(null);
  const send = (text: string) => {
    // False means the chat didn't take the text. The log then stays where it was scrolled to, and
    // ChatInput keeps what was typed.
    const isSent = chat.send(text);
    // Whoever has scrolled up sees what they have asked, at the end.
    if (isSent) logRef.current!.scrollTop = 0;
    return isSent;
  };
  // Runs when the view appears and again when the sign-out question is gone. While that question
  // stands, focus is left to it.
  useEffect(() => {
    if (!signOut.isAsking) goOnInRail();
  }, [signOut.isAsking]);

  // Decides on the invitation to ask and also on text left from before the sign-in: with no turns
  // the field hides that text, and as soon as a restored turn arrives it shows it.
  const isEmpty = turns.length === 0;
  return (
    <>
      <div className="chat-bar">
        <Button
          look="quiet"
          size="small"
          onClick={() => {
            chat.newConversation();
            // The press has put the focus on the button, but the next thing to do is to type.
            moveFocus(inputRef.current);
          }}
        >
          New conversation
        </Button>
        <Button look="quiet" size="small" isBusy={signOut.isBusy} onClick={signOut.begin}>
          Sign out
        </Button>
      </div>
      {signOut.notice}
      <RememberRefusal error={rememberError} />
      {hasEnded && (
        <p className="chat-note" role="status">
          Your session has ended.{' '}
          <Button size="small" onClick={signInToTavren}>
            Sign in again
          </Button>
        </p>
      )}
      {!isSessionUsable && !hasEnded && (
        <p className="chat-note" role="status">
          Tavren can’t confirm your session at the moment. You can ask all the same.
        </p>
      )}
      {missing && (
        <p className="chat-note" role="status">
          {MISSING[missing]}
        </p>
      )}
      <div
        ref={logRef}
        className="chat"
        role="log"
        aria-label="Conversation with Tavren"
        aria-busy={isSending}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- what scrolls can be scrolled with the keys
        tabIndex={0}
      >
        <div className="chat-turns">
          {isEmpty && isRestored && missing !== 'all' && (
            <p className="chat-empty">
              Ask Tavren anything —{' '}
              {isSessionUsable
                ? 'your full conversation history is available.'
                : 'your conversation history may not be reachable.'}
            </p>
          )}
          {turns.map((turn, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- turns only follow each other
            <Turn key={index} turn={turn} tools={index === turns.length - 1 ? tools : NO_TOOLS} />
          ))}
          {unanswered !== null && (
            <Button
              size="small"
              onClick={() => {
                // The same way as a typed message, so it scrolls to the end too. The field isn't
                // cleared, as its text may be another question.
                send(unanswered);
                // This button goes away once nothing is unanswered, and the focus would be lost
                // with it.
                moveFocus(inputRef.current);
              }}
            >
              Ask again
            </Button>
          )}
          {waiting.map((text, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- the first of them leaves, and all look alike
            <div key={index} className="chat-turn chat-turn--you chat-turn--waiting" dir="auto">
              {text}
            </div>
          ))}
          {waiting.length > 0 && <p className="chat-note">Not sent yet</p>}
        </div>
      </div>
      <ChatInput
        ref={inputRef}
        onSend={send}
        // Only the same person finds the chat that was kept.
        text={typed.isLeft && isEmpty ? '' : typed.text}
        onType={onType}
      />
    </>
  );
}

/**
 * One array for all turns but the last. A fresh [] at each render would be a changed prop, and
 * memo would draw every earlier turn again for each piece of a growing reply.
 */
const NO_TOOLS: readonly string[] = [];

/**
 * Skipped while its turn object and tools are the same ones as before. An empty text shows the
 * dots of a reply that hasn't begun, below any tools already used. Otherwise blank lines part the
 * paragraphs: "One\n\n\nTwo" gives two, while a single line break stays inside its paragraph.
 */
const Turn = memo(function Turn({ turn: { who, text }, tools }: { turn: ChatTurn; tools: readonly string[] }) {
  return (
    <>
      {tools.map((tool, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the same one may be used again
        <span key={index} className="chat-tool">
          <TavrenIcon name={tool.startsWith('cal_') ? 'calendar' : 'mail'} />
          {tool}
        </span>
      ))}
      {text === '' ? (
        <span className="chat-thinking" role="img" aria-label="Tavren is thinking">
          <i />
          <i />
          <i />
        </span>
      ) : (
        <div className={`chat-turn chat-turn--${who}`}>
          {/* While a long reply grows, only its last paragraph is laid out anew. */}
          {text.split(/\n{2,}/).map((paragraph, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- paragraphs only follow each other
            <p key={index} dir="auto">
              {paragraph}
            </p>
          ))}
        </div>
      )}
    </>
  );
});

interface ChatInputProps {
  ref: Ref<HTMLInputElement>;
  /**
   * Tells whether the text was taken, which decides if the field is emptied.
   */
  onSend(text: string): boolean;
  text: string;
  onType(text: string): void;
}

/**
 * Holds no text of its own: each keystroke goes up through onType and comes back as `text`. The
 * draft therefore lives with whoever renders ChatView and outlasts this field.
 */
function ChatInput({ ref, onSend, text, onType }: ChatInputProps) {
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Emptied after the chat has taken the text, and not before, so that a refused message is
    // still there to send again.
    if (onSend(text)) onType('');
  };
  return (
    <form className="chat-input" onSubmit={submit}>
      <input
        ref={ref}
        aria-label="Ask Tavren"
        placeholder="Ask Tavren about your mail"
        autoComplete="off"
        value={text}
        onChange={(event) => onType(event.target.value)}
      />
      <IconButton
        type="submit"
        icon="send"
        label="Send to Tavren"
        size="small"
        aria-disabled={text.trim() === '' || undefined}
      />
    </form>
  );
}
