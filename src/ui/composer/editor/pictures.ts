/** Shows the pictures of a letter. Those that lie elsewhere are never fetched: a quiet place stands for them. */

export interface PictureSource {
  /** A `data:` address for a picture that travels with the letter, or null. */
  pictureOf(cid: string): Promise<string | null>;
}

export const BLANK_PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

export function showPicture(image: HTMLImageElement, src: string, { pictureOf }: PictureSource): void {
  image.src = /^data:image\//i.test(src) ? src : BLANK_PICTURE;
  const cid = /^cid:(.+)$/i.exec(src)?.[1];
  if (!cid) return;
  void pictureOf(cid).then((address) => {
    if (address?.startsWith('data:')) image.src = address;
  });
}

/** The bytes of a picture that came as text, for whoever keeps files. Of what is damaged nothing is left. */
export function fileOfDataAddress(address: string, name: string): File {
  const [, type = '', data = ''] = /^data:([^;,]*);base64,([^]*)$/i.exec(address) ?? [];
  return new File([bytesOf(data)], name, { type: type.toLowerCase().replace('/jpg', '/jpeg') });
}

function bytesOf(base64: string): Uint8Array<ArrayBuffer> {
  try {
    return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  } catch {
    return new Uint8Array();
  }
}
