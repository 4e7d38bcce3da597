/**
 * The chat with the assistant in the Tavren cloud. A reply belongs to the conversation that asked: begun anew, the chat hears
 * nothing more of the former one. What was said is kept by the main process, as mail is.
 */
import type { ChatTurn, KeptConversation } from '../../../bridge/assistant.ts';
import type { TavrenAuthBridge } from '../../../bridge/authBridge.ts';
import type { TavrenBridge } from '../../../bridge/bridge.ts';
import type { EngineEvent } from '../../engine/events.ts';
import { createStore } from '../createStore.ts';

export interface ChatState {
  turns: readonly ChatTurn[];
  /** What the assistant does on this computer for the reply that is coming. */
  tools: readonly string[];
  isSending: boolean;
  /**
   * Written while a reply comes. Each is sent once the one before it has its answer. Where that has failed they wait for the
   * user's next question, or for that one to be asked again.
   */
  waiting: readonly string[];
  /** What was said before has been asked for, and is here unless `missing` says otherwise. */
  isRestored: boolean;
  missing: 'all' | 'earlier' | null;
  /** The last question, if it got no answer. */
  unanswered: string | null;
}

export interface ChatPorts {
  auth: Pick<TavrenAuthBridge, 'chat' | 'endChat'>;
  live: Pick<TavrenBridge['live'], 'keepConversation' | 'keptConversation' | 'onEngineEvent'>;
  /** Many pieces of a reply come between two pictures, and are drawn together. */
  beforeNextPicture?(draw: () => void): void;
}

/** One conversation, for as long as the chat is about it. */
interface Talk {
  /** As the cloud names it; empty until it has. */
  id: string;
}

const EMPTY: ChatState = {
  turns: [],
  tools: [],
  isSending: false,
  waiting: [],
  isRestored: true,
  missing: null,
  unanswered: null,
};

const REASONS: [code: RegExp, words: string][] = [
  [/^(?:network:|renewal_unreachable$)/, 'it can’t be reached right now'],
  [/^(?:stream_interrupted|canceled)$/, 'the answer broke off'],
  [/^(?:http_401|not_signed_in)$/, 'your session has ended'],
  [/^http_402$/, 'your credit is used up'],
  [/^http_429$/, 'it is catching up'],
  [/^(?:http_5\d\d|stream_error|local_tool_\w+)$/, 'it has a fault of its own'],
];

const NO_ANSWER = 'Tavren couldn’t answer that';

/** `isTaken`: the message has reached the cloud, which knows of it. */
function failure(reason: string | undefined, isTaken: boolean): ChatTurn {
  const words = reason && (REASONS.find(([code]) => code.test(reason))?.[1] ?? reason);
  const why = words ? ` — ${words}` : '';
  const wayOn = isTaken ? 'Try again.' : 'Your message wasn’t sent; try again.';
  return { who: 'tavren', text: `${NO_ANSWER}${why}. ${wayOn}` };
}

export function createTavrenChat({
  auth,
  live,
  beforeNextPicture = (draw) => void requestAnimationFrame(draw),
}: ChatPorts) {
  const { snapshot, subscribe, set } = createStore<ChatState>({ ...EMPTY, isRestored: false });
  const change = (next: Partial<ChatState>) => set({ ...snapshot(), ...next });
  let talk: Talk = { id: '' };

  /** With the reply that is coming once that is complete. */
  function keep(): void {
    const { turns, isSending, waiting, missing } = snapshot();
    const said = isSending ? turns.slice(0, -1) : turns;
    const conversation = { conversationId: talk.id, turns: [...said], waiting: [...waiting] };
    // What can't be kept is only missing after the next start, which says so.
    live.keepConversation({ ...conversation, truncated: missing === 'earlier' }).catch(() => {});
  }

  /** Whoever has left a conversation wants nothing more done for it. */
  const endReply = () => void auth.endChat().catch(() => {});

  function beginAnew(): void {
    if (snapshot().isSending) endReply();
    talk = { id: '' };
    set(EMPTY);
  }

  async function restore(): Promise<void> {
    const mine = talk;
    const kept = await live.keptConversation().catch(() => ({ ok: false as const }));
    if (mine !== talk) return;
    // Whoever types faster than the disk answers means the old conversation.
    const typed = snapshot().waiting;
    if (kept.ok && kept.conversation) goOn(kept.conversation);
    else change({ turns: [], isRestored: true, missing: kept.ok ? null : 'all' });
    if (typed.length > 0) askNext();
  }

  function goOn({ conversationId, turns, waiting, truncated }: KeptConversation): void {
    talk.id = conversationId;
    // The program has ended before the reply was complete.
    const last = turns.at(-1);
    const hasFailed = last?.who === 'tavren' && last.text.startsWith(NO_ANSWER);
    const unanswered =
      last?.who === 'you' || hasFailed ? (turns.findLast(({ who }) => who === 'you')?.text ?? null) : null;
    const end = last?.who === 'you' ? [failure(undefined, true)] : [];
    change({
      turns: [...turns, ...end],
      waiting: [...waiting, ...snapshot().waiting],
      isRestored: true,
      missing: truncated ? 'earlier' : null,
      unanswered,
    });
  }

  function askNext(): void {
    const [next, ...waiting] = snapshot().waiting;
    if (next === undefined) return;
    change({ waiting });
    void ask(next);
  }

  async function ask(text: string): Promise<void> {
    const mine = talk;
    const isOver = () => mine !== talk;
    const { turns: before, missing } = snapshot();
    const asked: readonly ChatTurn[] = [...before, { who: 'you', text }];
    let reply = '';
    let isAfterTool = false;
    let isDrawing = false;
    const draw = () => {
      isDrawing = false;
      if (!isOver() && snapshot().isSending) change({ turns: [...asked, { who: 'tavren', text: reply }] });
    };
    const end = (...failures: ChatTurn[]) => {
      if (isOver()) return;
      const answer: ChatTurn[] = reply === '' ? [] : [{ who: 'tavren', text: reply }];
      const unanswered = failures.length > 0 ? text : null;
      change({ turns: [...asked, ...answer, ...failures], tools: [], isSending: false, unanswered });
      // The next one may mean nothing without this one, which is to be asked again first.
      if (unanswered === null && snapshot().waiting.length > 0) askNext();
      else keep();
    };

    change({
      turns: [...asked, { who: 'tavren', text: '' }],
      tools: [],
      isSending: true,
      missing: missing === 'all' ? null : missing,
      unanswered: null,
    });
    keep();
    try {
      const handshake = await auth.chat(
        mine.id,
        text,
        (piece) => {
          // What it says next is about what the tool has found, and no part of the sentence before.
          reply += (isAfterTool && reply !== '' ? '\n\n' : '') + piece;
          isAfterTool = false;
          if (!isDrawing) beforeNextPicture(draw);
          isDrawing = true;
        },
        (isOk, reason, conversationId) => {
          if (conversationId) mine.id = conversationId;
          // A reply without a word is none.
          if (isOk === false || reply === '') end(failure(reason, true));
          else end();
        },
        (tool) => {
          isAfterTool = true;
          if (!isOver()) change({ tools: [...snapshot().tools, tool] });
        },
      );
      if (!handshake.ok) end(failure(handshake.reason, false));
      else if (isOver() && !snapshot().isSending) endReply();
    } catch {
      end(failure(undefined, false));
    }
  }

  return {
    snapshot,
    subscribe,
    /** For as long as somebody is signed in. */
    attend(): () => void {
      talk = { id: '' };
      void restore();
      const leave = live.onEngineEvent((event: EngineEvent) => {
        // It quotes mail, and the main process deletes what it keeps of it.
        if (event.event === 'mail_erasing') beginAnew();
      });
      return () => {
        leave();
        talk = { id: '' };
      };
    },
    /** Answers whether there is a message in it. */
    send(text: string): boolean {
      const message = text.trim();
      if (message === '') return false;
      const { isRestored, isSending, unanswered, waiting } = snapshot();
      const isFree = isRestored && !isSending;
      if (isFree && message === unanswered) {
        void ask(message);
        return true;
      }
      change({ waiting: [...waiting, message] });
      if (isFree) askNext();
      else if (isRestored) keep();
      return true;
    },
    newConversation(): void {
      beginAnew();
      live.keepConversation(null).catch(() => {});
    },
  };
}
