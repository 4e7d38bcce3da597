/** One client's connection: Google's IMAP, with its extensions `X-GM-EXT-1`. */
import type { Socket } from 'node:net';
import { labelsOf, type Copy, type GoogleFolder, type GoogleMailbox } from './googleMailbox.ts';
import { parseSearch } from './imapSearch.ts';
import {
  decodeName,
  encodeName,
  formatDate,
  parseSet,
  parseTokens,
  quote,
  readCommands,
  textOf,
  type Token,
} from './imapWire.ts';
import { bodyStructure, envelope, section } from './messageParts.ts';

/** What clients have asked, and what they got. */
export interface Counts {
  /** By name, such as "UID FETCH". */
  commands: Record<string, number>;
  /** How many messages were given whole, or their beginning. */
  sources: number;
  bytes: number;
}

export interface Login {
  user: string;
  password?: string;
  token?: string;
}

export interface SessionPorts {
  signIn(login: Login): Promise<GoogleMailbox | undefined>;
  counts: Counts;
}

interface Selected {
  folder: GoogleFolder;
  isReadOnly: boolean;
  /** As the client knows the folder: the place in it is the sequence number, less one. */
  view: Copy[];
  /** Up to where it was told of new messages, of changes, and of what is gone. */
  uidNext: number;
  changedUpTo: number;
  removedUpTo: number;
}

const BEFORE_LOGIN = 'IMAP4rev1 UNSELECT IDLE NAMESPACE QUOTA ID CHILDREN X-GM-EXT-1 SASL-IR AUTH=XOAUTH2 AUTH=PLAIN';
const CAPABILITIES =
  'IMAP4rev1 UNSELECT IDLE NAMESPACE QUOTA ID CHILDREN X-GM-EXT-1 UIDPLUS ENABLE MOVE CONDSTORE SPECIAL-USE ' +
  'LIST-EXTENDED LIST-STATUS LITERAL- APPENDLIMIT=35651584';
const FLAGS = '\\Answered \\Flagged \\Draft \\Deleted \\Seen';
const QUOTA_KB = 15 * 1024 * 1024;

/** Answered with NO; a `SyntaxError` is answered with BAD. */
class Refused extends Error {}

/** What stands after OK, where there is more to say. */
type Answer = string | void;

export async function serveImap(socket: Socket, { signIn, counts }: SessionPorts): Promise<void> {
  let mailbox: GoogleMailbox | undefined;
  let selected: Selected | undefined;
  let idling: string | undefined;
  /** Takes the next line, which is no command. */
  let takeLine: ((line: string) => void) | undefined;
  let stopListening = () => {};
  let isTelling = false;
  /** Ends the wait for a client that reads slowly. */
  let goOn = () => {};
  socket.on('drain', () => goOn()).on('close', () => goOn());

  function write(...pieces: (string | Buffer)[]): void {
    socket.cork();
    for (const piece of pieces) {
      counts.bytes += Buffer.byteLength(piece);
      socket.write(piece);
    }
    socket.uncork();
  }
  const say = (line: string) => write(`* ${line}\r\n`);

  const opened = () => {
    if (!selected) throw new SyntaxError('No folder is selected');
    return selected;
  };
  const writable = () => {
    if (opened().isReadOnly) throw new Refused('[READ-ONLY] The folder was opened for reading only');
    return opened();
  };
  const own = () => {
    if (!mailbox) throw new SyntaxError('Please sign in first');
    return mailbox;
  };
  const seen = () => new Map([...own().folders].filter(([path]) => !own().settings.hidden.has(path)));
  function folderAt(token: Token | undefined, code = 'NONEXISTENT'): GoogleFolder {
    const path = decodeName(textOf(token));
    const folder = seen().get(path.toUpperCase() === 'INBOX' ? 'INBOX' : path);
    if (!folder) throw new Refused(`[${code}] Unknown folder: ${encodeName(path)}`);
    return folder;
  }
  const accept = (refusal: string | undefined) => {
    if (refusal !== undefined) throw new Refused(refusal);
  };

  /** Tells what has changed in the open folder, except for what is gone while the client counts by sequence numbers. */
  function tellChanges(mayRemove: boolean): void {
    if (!selected) return;
    const { folder, view } = selected;
    const lines: string[] = [];
    if (mayRemove && folder.modseq > selected.removedUpTo) {
      for (let index = view.length - 1; index >= 0; index--)
        if (view[index]!.isGone) lines.push(`${index + 1} EXPUNGE`);
      if (lines.length > 0) selected.view = view.filter(({ isGone }) => !isGone);
      selected.removedUpTo = folder.modseq;
    }
    if (folder.modseq > selected.changedUpTo) {
      selected.view.forEach((copy, index) => {
        if (copy.modseq > selected!.changedUpTo && !copy.isGone) lines.push(changed(copy, index + 1, false));
      });
      selected.changedUpTo = folder.modseq;
    }
    const before = selected.view.length;
    for (; selected.uidNext < folder.uidNext; selected.uidNext++) {
      const copy = folder.copies.get(selected.uidNext);
      if (copy) selected.view.push(copy);
    }
    if (selected.view.length > before) lines.push(`${selected.view.length} EXISTS`);
    if (lines.length > 0) write(lines.map((line) => `* ${line}\r\n`).join(''));
  }

  const changed = (copy: Copy, sequence: number, isSilent: boolean) =>
    `${sequence} FETCH (UID ${copy.uid} MODSEQ (${copy.modseq})${isSilent ? '' : ` FLAGS (${flagsOf(copy)})`})`;

  const flagsOf = ({ message, isDeleted }: Copy) => [...message.flags, ...(isDeleted ? ['\\Deleted'] : [])].join(' ');

  /** Not what is gone, even if the client has not heard of that. */
  function chosen(set: Token | undefined, isByUid: boolean): { copy: Copy; sequence: number }[] {
    const { view } = opened();
    const found: { copy: Copy; sequence: number }[] = [];
    if (view.length === 0) return found;
    for (const [first, last] of parseSet(textOf(set), isByUid ? view.at(-1)!.uid : view.length)) {
      let index = isByUid ? indexOfUid(view, first) : first - 1;
      for (; index < view.length && (isByUid ? view[index]!.uid : index + 1) <= last; index++) {
        if (index >= 0 && !view[index]!.isGone) found.push({ copy: view[index]!, sequence: index + 1 });
      }
    }
    return found;
  }

  async function fetch([set, wanted, modifiers]: Token[], isByUid: boolean): Promise<void> {
    const { folder } = opened();
    const items = (Array.isArray(wanted) ? wanted : [wanted]).map((item) => textOf(item));
    if (isByUid && !items.some((item) => /^UID$/i.test(item))) items.unshift('UID');
    const since = Array.isArray(modifiers) ? Number(textOf(modifiers[1])) : undefined;
    for (const { copy, sequence } of chosen(set, isByUid)) {
      if (since !== undefined && copy.modseq <= since) continue;
      const row: (string | Buffer)[] = [`* ${sequence} FETCH (`];
      items.forEach((item, index) => row.push(index > 0 ? ' ' : '', ...answerItem(item, copy, folder)));
      write(...row, ')\r\n');
      if (socket.destroyed) return;
      if (socket.writableNeedDrain) await new Promise<void>((resolve) => (goOn = resolve));
    }
  }

  function answerItem(item: string, copy: Copy, folder: GoogleFolder): (string | Buffer)[] {
    const { message, uid, modseq } = copy;
    const { source } = message;
    const name = item.toUpperCase();
    const body = /^BODY\.PEEK\[(.*)\](?:<(\d+)(?:\.(\d+))?>)?$/i.exec(item);
    if (body) {
      const [, part = '', start, length] = body;
      const whole = section(source, part);
      const from = Number(start ?? 0);
      if (part === '' && from === 0) counts.sources++;
      const label = `BODY[${part}]${start === undefined ? '' : `<${start}>`}`;
      if (!whole) return [`${label} NIL`];
      const piece = whole.subarray(from, length === undefined ? undefined : from + Number(length));
      return [`${label} {${piece.length}}\r\n`, piece];
    }
    const answers: Record<string, () => string> = {
      UID: () => String(uid),
      FLAGS: () => `(${flagsOf(copy)})`,
      INTERNALDATE: () => formatDate(message.receivedMs),
      'RFC822.SIZE': () => String(source.length),
      MODSEQ: () => `(${modseq})`,
      ENVELOPE: () => envelope(source),
      BODYSTRUCTURE: () => bodyStructure(source),
      'X-GM-MSGID': () => message.id,
      'X-GM-THRID': () => message.threadId,
      'X-GM-LABELS': () => writeLabels(copy, folder),
    };
    if (!Object.hasOwn(answers, name)) throw new SyntaxError(`Unknown item ${item}`);
    return [`${name} ${answers[name]!()}`];
  }

  const writeLabels = ({ message }: Copy, folder: GoogleFolder) =>
    `(${labelsOf(message, folder)
      .map((label) => quote(encodeName(label)))
      .join(' ')})`;

  function store([set, ...args]: Token[], isByUid: boolean): void {
    if (Array.isArray(args[0])) args.shift();
    const [, sign = '', name = '', silent] = /^([+-]?)(FLAGS|X-GM-LABELS)(\.SILENT)?$/i.exec(textOf(args[0])) ?? [];
    if (!name) throw new SyntaxError(`Cannot store ${textOf(args[0])}`);
    const values = args.slice(1).flat().map(textOf);
    const isLabels = name.toUpperCase() === 'X-GM-LABELS';
    const { folder } = writable();
    const hasToldAll = folder.modseq === selected!.changedUpTo;
    const rows = chosen(set, isByUid);
    for (const { copy } of rows) {
      const { message } = copy;
      const before = isLabels ? labelsOf(message) : flagsOf(copy).split(' ');
      const wanted = isLabels ? values.map(decodeName) : values;
      const given = sign === '-' ? [] : wanted.filter((value) => !before.includes(value));
      const taken = sign === '+' ? [] : before.filter((value) => value && wanted.includes(value) === (sign === '-'));
      if (isLabels) {
        if (given.length > 0) own().addLabels(message, given);
        if (taken.length > 0) own().removeLabels(message, taken);
      } else {
        if (given.length > 0) own().setFlags(copy, given, true);
        if (taken.length > 0) own().setFlags(copy, taken, false);
      }
    }
    for (const { copy, sequence } of rows) {
      if (copy.isGone) continue;
      if (isLabels && !silent) {
        say(`${sequence} FETCH (UID ${copy.uid} MODSEQ (${copy.modseq}) X-GM-LABELS ${writeLabels(copy, folder)})`);
      } else say(changed(copy, sequence, silent !== undefined));
    }
    if (hasToldAll) selected!.changedUpTo = folder.modseq;
  }

  /** As `COPYUID` tells it: where each copy was, and where it is now. */
  function put([set, path]: Token[], isByUid: boolean, isMove: boolean): string {
    const to = folderAt(path, 'TRYCREATE');
    const { folder } = isMove ? writable() : opened();
    const pairs = chosen(set, isByUid).flatMap(({ copy }) => {
      const there = isMove ? own().move(copy.message, folder, to) : own().copy(copy.message, to);
      return there ? [[copy.uid, there.uid]] : [];
    });
    if (pairs.length === 0) return '';
    const uids = [0, 1].map((side) => pairs.map((pair) => pair[side]).join(','));
    return `[COPYUID ${to.uidValidity} ${uids.join(' ')}] `;
  }

  function expunge(copies: Copy[]): void {
    const { folder } = writable();
    for (const copy of copies) if (copy.isDeleted && !copy.isGone) own().expunge(folder, copy);
  }

  function select([path]: Token[], isReadOnly: boolean): string {
    selected = undefined;
    const folder = folderAt(path);
    const { uidNext, modseq, uidValidity } = folder;
    const view = [...folder.copies.values()];
    selected = { folder, isReadOnly, view, uidNext, changedUpTo: modseq, removedUpTo: modseq };
    say(`FLAGS (${FLAGS})`);
    say(`OK [PERMANENTFLAGS (${isReadOnly ? '' : `${FLAGS} \\*`})] Flags permitted.`);
    say(`OK [UIDVALIDITY ${uidValidity}] UIDs valid.`);
    say(`${view.length} EXISTS`);
    say('0 RECENT');
    say(`OK [UIDNEXT ${uidNext}] Predicted next UID.`);
    say(`OK [HIGHESTMODSEQ ${modseq}]`);
    return `[READ-${isReadOnly ? 'ONLY' : 'WRITE'}] ${folder.path} selected. (Success)`;
  }

  function status(folder: GoogleFolder, items: Token): void {
    const copies = [...folder.copies.values()];
    const figures: Record<string, () => number> = {
      MESSAGES: () => copies.length,
      RECENT: () => 0,
      UNSEEN: () => copies.filter(({ message }) => !message.flags.has('\\Seen')).length,
      UIDNEXT: () => folder.uidNext,
      UIDVALIDITY: () => folder.uidValidity,
      HIGHESTMODSEQ: () => folder.modseq,
    };
    const told = [items].flat().map((item) => {
      const name = textOf(item).toUpperCase();
      if (!Object.hasOwn(figures, name)) throw new SyntaxError(`Unknown status item ${name}`);
      return `${name} ${figures[name]!()}`;
    });
    say(`STATUS ${quote(encodeName(folder.path))} (${told.join(' ')})`);
  }

  function list(args: Token[], command: 'LIST' | 'LSUB'): void {
    const options = Array.isArray(args[0]) ? args.shift()! : [];
    const isSelected = (name: string, among: Token) => String(among).toUpperCase().split(',').includes(name);
    const [reference, pattern, , returned = []] = args;
    if (pattern === '') return say(`${command} (\\Noselect) "/" ""`);
    const patterns = [pattern].flat().map((one) => {
      const text = decodeName(textOf(reference) + textOf(one));
      const source = text.replace(/[^\w*%]/g, '\\$&').replace(/[*%]/g, (wild) => (wild === '*' ? '.*' : '[^/]*'));
      return new RegExp(`^${source}$`, /^inbox$/i.test(text) ? 'i' : '');
    });
    const onlySubscribed = command === 'LSUB' || isSelected('SUBSCRIBED', options);
    const wantsSubscribed = onlySubscribed || isSelected('SUBSCRIBED', returned);
    const statusAt = (returned as Token[]).findIndex((one) => String(one).toUpperCase() === 'STATUS');
    const folders = seen();
    const paths = new Set<string>();
    for (const path of [...folders.keys()].toSorted()) {
      // Above a nested label there need not be another one.
      path.split('/').forEach((_, index, names) => paths.add(names.slice(0, index + 1).join('/')));
    }
    for (const path of paths) {
      const folder = folders.get(path);
      if (!patterns.some((one) => one.test(path)) || (onlySubscribed && !folder?.isSubscribed)) continue;
      const hasChildren = [...paths].some((one) => one.startsWith(`${path}/`));
      const flags = [folder ? '' : '\\Noselect', hasChildren ? '\\HasChildren' : '\\HasNoChildren', folder?.use ?? ''];
      if (wantsSubscribed && folder?.isSubscribed && command === 'LIST') flags.push('\\Subscribed');
      say(`${command} (${flags.filter(Boolean).join(' ')}) "/" ${quote(encodeName(path))}`);
      if (folder && statusAt >= 0) status(folder, (returned as Token[])[statusAt + 1]!);
    }
  }

  function append(args: Token[]): string {
    const folder = folderAt(args[0], 'TRYCREATE');
    const source = args.at(-1);
    if (!Buffer.isBuffer(source)) throw new SyntaxError('A message is missing');
    const flags = args.slice(1).find(Array.isArray) ?? [];
    const date = args.slice(1, -1).find((one) => typeof one === 'string');
    // "1-Jan-2030 12:00:00 +0000"
    const receivedMs = date === undefined ? Date.now() : Date.parse(date.replace('-', ' ').replace('-', ' '));
    const labels = folder.label === undefined ? [] : [folder.label];
    const message = own().add(Buffer.from(source), { labels, flags: flags.map(textOf), receivedMs });
    return `[APPENDUID ${folder.uidValidity} ${message.copies.get(folder)?.uid}] (Success)`;
  }

  /** Asks for the response where it did not come with the command. */
  async function authenticate([mechanism, initial]: Token[]): Promise<string> {
    const ask = (challenge: string) =>
      new Promise<string>((resolve) => {
        takeLine = resolve;
        write(`+ ${challenge}\r\n`);
      });
    const response = Buffer.from(initial === undefined ? await ask('') : textOf(initial), 'base64').toString();
    const name = textOf(mechanism).toUpperCase();
    if (name === 'PLAIN') {
      const [, user = '', password = ''] = response.split('\0');
      return login({ user, password });
    }
    if (name !== 'XOAUTH2') throw new SyntaxError(`Unknown mechanism ${name}`);
    const [user = '', token = ''] = response.split('\x01').map((part) => part.replace(/^(?:user=|auth=Bearer )/i, ''));
    return login({ user, token }, () => ask(Buffer.from('{"status":"400","schemes":"Bearer"}').toString('base64')));
  }

  async function login(asked: Login, onRefused: () => Promise<unknown> = async () => {}): Promise<string> {
    mailbox = await signIn(asked);
    if (!mailbox) {
      await onRefused();
      throw new Refused('[AUTHENTICATIONFAILED] Invalid credentials (Failure)');
    }
    stopListening = mailbox.onChange(() => {
      if (idling === undefined || isTelling) return;
      isTelling = true;
      setImmediate(() => {
        isTelling = false;
        if (idling !== undefined) tellChanges(true);
      });
    });
    say(`CAPABILITY ${CAPABILITIES}`);
    return `${asked.user} authenticated (Success)`;
  }

  const commands: Record<string, (args: Token[], isByUid: boolean) => Answer | Promise<Answer>> = {
    CAPABILITY: () => say(`CAPABILITY ${mailbox ? CAPABILITIES : BEFORE_LOGIN}`),
    NOOP() {},
    CHECK() {},
    ID: () => say('ID NIL'),
    LOGIN: ([user, password]) => login({ user: textOf(user), password: textOf(password) }),
    AUTHENTICATE: authenticate,
    ENABLE: (names) => say(`ENABLED${names.map(String).some((name) => /^CONDSTORE$/i.test(name)) ? ' CONDSTORE' : ''}`),
    NAMESPACE: () => say('NAMESPACE (("" "/")) NIL NIL'),
    LIST: (args) => list(args, 'LIST'),
    LSUB: (args) => list(args, 'LSUB'),
    STATUS: ([path, items]) => status(folderAt(path), items!),
    SELECT: (args) => select(args, false),
    EXAMINE: (args) => select(args, true),
    CREATE: ([path]) => accept(own().createFolder(decodeName(textOf(path)))),
    DELETE: ([path]) => accept(own().deleteFolder(decodeName(textOf(path)))),
    RENAME: ([path, to]) => accept(own().renameFolder(decodeName(textOf(path)), decodeName(textOf(to)))),
    SUBSCRIBE: ([path]) => void (folderAt(path).isSubscribed = true),
    UNSUBSCRIBE([path]) {
      const folder = own().folders.get(decodeName(textOf(path)));
      if (folder) folder.isSubscribed = false;
    },
    APPEND: append,
    GETQUOTAROOT([path]) {
      const used = [...own().messages].reduce((sum, { source }) => sum + source.length, 0);
      say(`QUOTAROOT ${quote(textOf(path))} ""`);
      say(`QUOTA "" (STORAGE ${Math.ceil(used / 1024)} ${QUOTA_KB})`);
    },
    UNSELECT: () => void (opened(), (selected = undefined)),
    CLOSE() {
      if (!opened().isReadOnly) expunge(opened().view);
      selected = undefined;
    },
    EXPUNGE: ([set], isByUid) => expunge(isByUid ? chosen(set, true).map(({ copy }) => copy) : opened().view),
    FETCH: fetch,
    STORE: store,
    COPY: (args, isByUid) => `${put(args, isByUid, false)}(Success)`,
    MOVE: (args, isByUid) => say(`OK ${put(args, isByUid, true)}Moved`),
    SEARCH(tokens, isByUid) {
      const { view } = opened();
      const wanted = parseSearch(tokens, { uid: view.at(-1)?.uid ?? 0, sequence: view.length });
      const found: number[] = [];
      view.forEach((copy, index) => {
        if (!copy.isGone && wanted(copy, index + 1)) found.push(isByUid ? copy.uid : index + 1);
      });
      say(['SEARCH', ...found].join(' '));
    },
  };

  async function answer(pieces: (string | Buffer)[]): Promise<void> {
    const [tag, first, ...rest] = parseTokens(pieces);
    const isByUid = /^uid$/i.test(textOf(first));
    const name = textOf(isByUid ? rest.shift() : first).toUpperCase();
    const full = isByUid ? `UID ${name}` : name;
    counts.commands[full] = (counts.commands[full] ?? 0) + 1;
    if (name === 'IDLE') {
      write('+ idling\r\n');
      tellChanges(true);
      idling = textOf(tag);
      return;
    }
    if (name === 'LOGOUT') {
      write(`* BYE LOGOUT Requested\r\n${textOf(tag)} OK (Success)\r\n`);
      socket.end();
      return;
    }
    let outcome: string;
    try {
      if (!Object.hasOwn(commands, name)) throw new SyntaxError(`Unknown command ${name}`);
      outcome = `OK ${(await commands[name]!(rest, isByUid)) || '(Success)'}`;
    } catch (error) {
      if (error instanceof Refused) outcome = `NO ${error.message}`;
      else if (error instanceof SyntaxError) outcome = `BAD ${error.message}`;
      else throw error;
    }
    tellChanges(isByUid || !['FETCH', 'STORE', 'SEARCH'].includes(name));
    write(`${textOf(tag)} ${outcome}\r\n`);
  }

  say('OK Gimap ready for requests');
  try {
    let answering = Promise.resolve();
    for await (const pieces of readCommands(socket, () => write('+ go ahead\r\n'))) {
      if (takeLine) {
        const take = takeLine;
        takeLine = undefined;
        take(String(pieces[0]));
      } else if (idling !== undefined) {
        const tag = idling;
        idling = undefined;
        write(`${tag} OK IDLE terminated (Success)\r\n`);
      } else {
        // The next line may belong to this command.
        answering = answering.then(() => answer(pieces));
        answering.catch((error: Error) => socket.destroy(error));
      }
    }
    await answering;
  } finally {
    stopListening();
  }
}

function indexOfUid(view: Copy[], uid: number): number {
  let [low, high] = [0, view.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (view[middle]!.uid < uid) low = middle + 1;
    else high = middle;
  }
  return low;
}
