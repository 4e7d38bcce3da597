/** Answers a page's file field with the program's own dialog: in the browser's, Enter cancels on Linux. */
import type { OpenDialogOptions } from '../desktop.ts';
import type { Json, Session } from './devtools.ts';

export type ChooseFiles = (options: OpenDialogOptions) => Promise<string[] | null>;

const EXTENSIONS: Record<string, string[]> = {
  'image/png': ['png'],
  'image/jpeg': ['jpg', 'jpeg'],
  'image/gif': ['gif'],
  'image/webp': ['webp'],
};

function filtersOf(attributes: readonly string[]): OpenDialogOptions['filters'] {
  // The list alternates names and values, so a value follows its name: in ['type', 'file',
  // 'accept', 'image/png,image/jpeg'] the name stands at 2 and the value at 3, which gives png,
  // jpg and jpeg. Without the name, -1 + 1 takes the first entry, for example 'type', to which no
  // extension belongs.
  const accepted = attributes[attributes.indexOf('accept') + 1]!;
  const pictures = accepted.split(',').flatMap((type) => EXTENSIONS[type] ?? []);
  if (pictures.length === 0) return [];
  return [
    { name: 'Pictures', extensions: pictures },
    { name: 'All files', extensions: ['*'] },
  ];
}

export async function answerFileChooser(
  session: Session,
  { mode, backendNodeId }: Json,
  choose: ChooseFiles,
): Promise<void> {
  const { node } = await session.send('DOM.describeNode', { backendNodeId });
  const filters = filtersOf(node.attributes);
  const files = await choose({ files: true, folders: false, multiple: mode === 'selectMultiple', filters });
  // Null leaves the field with the files it had.
  if (files) await session.send('DOM.setFileInputFiles', { files, backendNodeId });
}
