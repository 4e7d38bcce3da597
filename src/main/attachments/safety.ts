/** Decides from a file's name and its first bytes whether it may be opened, and what to call it. */
import { sniffMagic, type SniffedKind } from '../../shared/fileSignatures.ts';
import { extensionTokens, lastExtension, sanitizeOpenBasename } from './fileNames.ts';

/**
 * Each value needs an entry in `ACTIONS`, which turns it into what may be done.
 */
export type SafetyClass = 'safe' | 'needs-confirm' | 'dangerous';

export interface AttachmentClassification {
  safetyClass: SafetyClass;
  /** As in "This attachment is a …" */
  typeLabel: string;
  /**
   * Null when the bytes show no known signature, which is no proof of harm or harmlessness.
   */
  sniffedKind: SniffedKind | null;
  declaredExt: string | null;
  /** The content is not what the name says. */
  mismatch: boolean;
  /**
   * The other facts about the name are taken from this one, not from the raw name. Whoever writes
   * the file should use it too, or the ending on disk may differ from the one that was judged.
   */
  sanitizedBasename: string;
}

export interface AttachmentOpenPlan {
  classification: AttachmentClassification;
  action: 'open' | 'confirm' | 'save-only';
}

/**
 * Null is in the type only so that a missing signature can be looked up without a check; it is not
 * in the set.
 */
const EXECUTABLE_KINDS: ReadonlySet<SniffedKind | null> = new Set(['pe', 'elf', 'mach-o', 'shebang']);

const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

/**
 * These count at any place in a name. Entries are compared exactly, in lower case and without a
 * dot. The space at the end of each piece matters: without it "cmd" and "command" would join into
 * one word and neither would be found.
 */
const DANGEROUS_EXTS = words(
  'accde apk app appimage appinstaller applescript appref-ms appx appxbundle bash bat cdxml chm cjs cmd ' +
    'command configprofile cpl csh deb desktop diagcab dll dmg exe fileloc fish flatpak flatpakref gadget hlp ' +
    'hta img inetloc iso isp jar jnlp js jse kdelnk ksh library-ms lnk mde mjs mobileconfig mpkg msc msi msix ' +
    'msixbundle msp msu oxt pif pkg prefpane ps1 ps1xml ps2 psc1 psc2 psm1 py pyc pyo pyw pyz pyzw rb reg rpm ' +
    'run scf scpt scptd scr sct search-ms searchconnector-ms settingcontent-ms sh shb shs sparseimage sys ' +
    'terminal url vb vbe vbs vhd vhdx vsto webloc workflow wsc wsf wsh xbap xll xpi zsh',
);
/** Elsewhere in a name they are words or belong to an address, as in "Invoice Booking.com.pdf". */
const DANGEROUS_LAST_EXTS = words('action application com inf ins osx pl saver snap tool website ws');
const ARCHIVE_EXTS = words('zip rar 7z tar gz tgz bz2 xz cab');
const MACRO_OFFICE_EXTS = words('docm dotm xlsm xltm xlam xlsb pptm potm ppam ppsm doc xls ppt');
const OFFICE_ZIP_EXTS = words('docx dotx xlsx xltx pptx potx ppsx odt ott ods ots odp otp odg otg odf');
/** Other documents that are archives inside. */
const ZIPPED_DOCUMENT_EXTS = words('pages numbers key epub vsdx oxps xps kmz cbz');
/**
 * Plain text has no signature to confirm it, so these open on their name alone, unless the bytes
 * show another kind.
 */
const SAFE_EXTS = words('txt ics');
/**
 * The filter drops "doc", "xls" and "ppt", whose old formats are not zip archives. So a zip named
 * "letter.doc" is a mismatch and can only be saved, while "letter.docm" fits and is asked about.
 */
const ZIP_FAMILY: ReadonlySet<string> = new Set([
  'zip',
  ...[...MACRO_OFFICE_EXTS].filter((extension) => extension.length > 3),
  ...OFFICE_ZIP_EXTS,
  ...ZIPPED_DOCUMENT_EXTS,
]);

/**
 * The endings that fit each signature. One left out here makes a genuine file a mismatch, and so
 * save-only. Fitting does not mean harmless: a script named "run.sh" fits and is still dangerous.
 */
const FAMILIES: Record<SniffedKind, ReadonlySet<string>> = {
  pe: words('exe dll sys scr com pif cpl'),
  elf: words('so elf bin o out'),
  'mach-o': words('dylib so o bundle'),
  shebang: words('sh bash zsh command py pl rb'),
  pdf: words('pdf ai'),
  png: words('png'),
  jpeg: words('jpg jpeg jpe jfif'),
  gif: words('gif'),
  webp: words('webp'),
  zip: ZIP_FAMILY,
  rar: words('rar'),
  '7z': words('7z'),
};

export const familyForSniffed = (kind: SniffedKind): ReadonlySet<string> => FAMILIES[kind];

/** One bad token is enough, wherever it stands: "invoice.exe.txt" hides what it is. */
export function extClass(tokens: readonly string[]): SafetyClass | undefined {
  if (tokens.some((token) => DANGEROUS_EXTS.has(token)) || DANGEROUS_LAST_EXTS.has(tokens.at(-1) ?? ''))
    return 'dangerous';
  const needsConfirm = [ARCHIVE_EXTS, MACRO_OFFICE_EXTS, OFFICE_ZIP_EXTS];
  // Here too the place does not matter: "pack.zip.txt" is asked about, although "txt" alone would
  // open.
  if (tokens.some((token) => needsConfirm.some((extensions) => extensions.has(token)))) return 'needs-confirm';
  // Undefined means that the name settles nothing and the bytes decide.
  return SAFE_EXTS.has(tokens.at(-1) ?? '') ? 'safe' : undefined;
}

const SNIFFED_LABELS: Record<SniffedKind, string> = {
  pe: 'Windows executable',
  elf: 'Linux executable',
  'mach-o': 'macOS executable',
  shebang: 'shell script',
  pdf: 'PDF',
  png: 'PNG image',
  jpeg: 'JPEG image',
  gif: 'GIF image',
  webp: 'WebP image',
  zip: 'archive',
  rar: 'RAR archive',
  '7z': '7z archive',
};

export const sniffedLabel = (kind: SniffedKind): string => SNIFFED_LABELS[kind];

/**
 * Only for the text shown to the user. A new dangerous ending without a row here is still held
 * back, but is called just ".xyz file".
 */
const EXTENSION_LABELS: [extensions: ReadonlySet<string>, label: string][] = [
  [words('command sh bash zsh'), 'shell script'],
  [words('exe scr com pif'), 'Windows executable'],
  [words('bat cmd'), 'Windows batch script'],
  [words('ps1 psm1'), 'PowerShell script'],
  [words('vbs vbe wsf wsh'), 'Windows script'],
  [words('js mjs cjs'), 'JavaScript'],
  [words('py pyc pyw pyz pyzw'), 'Python script'],
  [words('jar'), 'Java archive'],
  [words('dmg iso img vhd'), 'disk image'],
  [words('pkg mpkg'), 'macOS installer'],
  [words('app'), 'macOS application'],
  [words('terminal'), 'Terminal settings'],
  [words('inetloc fileloc'), 'location file'],
  [words('scpt'), 'AppleScript'],
  [words('lnk'), 'Windows shortcut'],
  [words('url webloc'), 'internet shortcut'],
  [words('settingcontent-ms'), 'Windows settings shortcut'],
  [words('chm'), 'Windows help file'],
  [words('msc'), 'MMC snap-in'],
  [words('mobileconfig configprofile'), 'configuration profile'],
  [ARCHIVE_EXTS, 'archive'],
  [MACRO_OFFICE_EXTS, 'Office document with macros'],
  [OFFICE_ZIP_EXTS, 'Office document'],
  [ZIPPED_DOCUMENT_EXTS, 'document'],
];

/**
 * `mismatch` may be true only when the other two are set, as the label then names both.
 */
export interface TypeLabelFacts {
  sniffed: SniffedKind | null;
  lastExt: string | null;
  mismatch: boolean;
}

/**
 * The order decides what the user reads. A mismatch comes first, then an executable signature, so
 * a script named "tool.py" is called a shell script. After that the name beats the bytes:
 * "letter.docx" holds a zip but reads "Office document", not "archive".
 */
export function typeLabelFor({ sniffed, lastExt, mismatch }: TypeLabelFacts): string {
  if (sniffed && mismatch) return `type mismatch (${sniffedLabel(sniffed)} named .${lastExt})`;
  if (sniffed && EXECUTABLE_KINDS.has(sniffed)) return sniffedLabel(sniffed);
  const named = lastExt && EXTENSION_LABELS.find(([extensions]) => extensions.has(lastExt))?.[1];
  if (named) return named;
  if (sniffed) return sniffedLabel(sniffed);
  return lastExt ? `.${lastExt} file` : 'unknown type';
}

export function classifyAttachment(
  filename: unknown,
  bytes: Uint8Array,
  fallback = 'attachment',
): AttachmentClassification {
  const sanitizedBasename = sanitizeOpenBasename(filename, fallback);
  const declaredExt = lastExtension(sanitizedBasename);
  const sniffedKind = sniffMagic(bytes);
  // It takes two statements to contradict each other. "no-name" with a PDF in it has no ending,
  // and "notes.txt" with plain words has no signature, so neither is a mismatch.
  const mismatch = sniffedKind !== null && declaredExt !== null && !familyForSniffed(sniffedKind).has(declaredExt);
  return {
    safetyClass: safetyClassOf(sniffedKind, mismatch, extensionTokens(sanitizedBasename)),
    typeLabel: typeLabelFor({ sniffed: sniffedKind, lastExt: declaredExt, mismatch }),
    sniffedKind,
    declaredExt,
    mismatch,
    sanitizedBasename,
  };
}

function safetyClassOf(kind: SniffedKind | null, mismatch: boolean, tokens: readonly string[]): SafetyClass {
  // The bytes come before the name, so that no ending, however harmless, can excuse a program.
  if (EXECUTABLE_KINDS.has(kind) || mismatch) return 'dangerous';
  const byName = extClass(tokens);
  if (byName) return byName;
  // Reached when the lists of endings are silent: "Photo.PNG" with PNG bytes is safe,
  // "Report.pages" with a zip inside must be confirmed, and so must "data.unknown" without a
  // signature.
  const isHarmless = kind !== null && !['zip', 'rar', '7z'].includes(kind);
  return isHarmless ? 'safe' : 'needs-confirm';
}

/**
 * `as const` keeps the exact words, which the type of `action` asks for.
 */
const ACTIONS = { safe: 'open', 'needs-confirm': 'confirm', dangerous: 'save-only' } as const;

/** The one gate before anything is opened. */
export function planAttachmentOpen(filename: unknown, bytes: Uint8Array, fallback = 'attachment'): AttachmentOpenPlan {
  // Nothing is opened here; the caller has to obey the action.
  const classification = classifyAttachment(filename, bytes, fallback);
  return { classification, action: ACTIONS[classification.safetyClass] };
}
