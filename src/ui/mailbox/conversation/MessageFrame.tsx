/** One letter in a frame of its own, in which nothing runs and from which nothing is asked. */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { SAFE_IFRAME_SANDBOX } from '../../../data/render/renderedMessage.ts';
import { isDarkAlready, leaveDark } from '../../message/darkLetters.ts';
import {
  buildFrameDocument,
  markBackgroundImageElements,
  type FrameSurface,
  type Theme,
} from '../../message/frameDocument.ts';
import {
  attendLetter,
  drawLetter,
  showAtOnce,
  updatePictures,
  type LetterPictures,
  type OnLinkStatus,
} from './letter.ts';

/** Read when it is needed, so that a picture that arrives draws no component anew. */
export interface PictureSource {
  current(): LetterPictures;
  subscribe(listener: () => void): () => void;
}

export interface MessageFrameProps {
  title: string;
  html: string;
  surface: FrameSurface;
  theme: Theme;
  isTrimmed?: boolean;
  pictures: PictureSource;
  onLinkStatus: OnLinkStatus;
}

export function MessageFrame({
  title,
  html,
  surface,
  theme,
  isTrimmed = false,
  pictures,
  onLinkStatus,
}: MessageFrameProps) {
  const frameRef = useRef<HTMLIFrameElement>(null);
  const letter = useMemo(() => {
    const drawn = drawLetter(html, pictures.current());
    return buildFrameDocument(drawn, { surface, theme, isTrimmed });
  }, [html, surface, theme, isTrimmed, pictures]);

  const update = useCallback(() => {
    const shown = frameRef.current?.contentDocument;
    if (shown) updatePictures(shown, pictures.current());
  }, [pictures]);
  useEffect(() => {
    update();
    return pictures.subscribe(update);
  }, [pictures, update]);

  const taken = useRef<{ document: Document; release(): void }>(undefined);
  const takeOver = useCallback(() => {
    const frame = frameRef.current;
    taken.current?.release();
    if (surface === 'dark' && frame?.contentDocument?.body) {
      if (isDarkAlready(frame.contentDocument)) leaveDark(frame.contentDocument);
      else markBackgroundImageElements(frame.contentDocument.body);
    }
    taken.current = frame?.contentDocument
      ? { document: frame.contentDocument, release: attendLetter(frame, onLinkStatus) }
      : undefined;
  }, [onLinkStatus, surface]);
  useLayoutEffect(() => {
    if (frameRef.current) showAtOnce(frameRef.current, letter);
    takeOver();
    return () => taken.current?.release();
  }, [letter, takeOver]);

  /** A frame that is moved within the page loads its letter anew. */
  const followDocument = () => {
    if (frameRef.current?.contentDocument === taken.current?.document) return;
    takeOver();
    update();
  };

  const isPlated = surface !== 'theme';
  const classes = ['msg-frame', isPlated && 'msg-frame--plate', surface === 'dark' && 'msg-frame--dark'];
  return (
    <iframe
      ref={frameRef}
      className={classes.filter(Boolean).join(' ')}
      title={title}
      sandbox={SAFE_IFRAME_SANDBOX}
      data-plate={isPlated ? surface : undefined}
      srcDoc={letter}
      onLoad={followDocument}
    />
  );
}
