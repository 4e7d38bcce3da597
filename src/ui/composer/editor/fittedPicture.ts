/** How large a picture leaves: not every mail program fits pictures to its window. */

/** Where the reader's window is narrower than the writer's. */
export const FITTED = 'max-width: 100%; height: auto;';

export interface LetterPicture {
  src: string;
  width?: number;
  style?: string;
}

/** It leaves no wider than it is shown in `text`. */
export async function fitPicture(src: string, file: File, text: HTMLElement): Promise<LetterPicture> {
  try {
    const bitmap = await createImageBitmap(file);
    const { paddingLeft, paddingRight } = getComputedStyle(text);
    const room = text.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight);
    const width = room > 0 ? Math.min(bitmap.width, Math.floor(room)) : bitmap.width;
    bitmap.close();
    return { src, width, style: FITTED };
  } catch {
    return { src };
  }
}
