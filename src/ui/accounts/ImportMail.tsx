/** Brings mail from files on this computer into a mailbox. */
import { useEffect, useEffectEvent, useId, useReducer, useRef, useState, type ChangeEvent } from 'react';
import { shownFailure } from '../shownFailure.ts';
import { getBridge } from '../bridge/bridge.ts';
import { Banner } from '../design/Banner.tsx';
import { Button, type ButtonProps } from '../design/Button.tsx';
import { ProgressBar } from '../design/ProgressBar.tsx';
import { VisuallyHidden } from '../design/VisuallyHidden.tsx';
import { claimFocus, moveFocus, type FocusClaim } from '../focus.ts';
import { TavrenIcon } from '../graphics/TavrenIcon.tsx';
import {
  countOfTotal,
  IMPORT_PATH_UNRESOLVED_MESSAGE,
  IMPORT_UNAVAILABLE_MESSAGE,
  importMailSurface,
  importProgressPercent,
  type ImportProgressAction,
  type ImportProgressState,
  INITIAL_IMPORT_PROGRESS,
  reduceImportProgress,
  WantedEnd,
} from './importProgress.ts';
import type { ImportRunner, StartImport } from './importRunner.ts';
import { detectImportFormat, pickedFile, type PickedSource } from './importSource.ts';
import type { RunningImport } from './runningImports.ts';

/**
 * Each optional prop also switches a part of the view. Without `onSkip` or `onDone` the matching
 * button is not drawn, and without `onStartImport` the surface is told that nothing can be
 * imported.
 */
export interface ImportMailProps {
  /** Absent where no mail can be imported. */
  onStartImport?: StartImport;
  /** One that goes on since an earlier visit. */
  running?: RunningImport | undefined;
  onSkip?(): void;
  /** Offered once an import is complete. */
  onDone?(): void;
  /** Hears of mail that is chosen and could be imported, by its name. Null once that has begun. */
  onWaiting?(name: string | null): void;
}

/**
 * A chosen source goes into the reducer by `select`. From there `start`, or `followRunning` for an
 * import already under way, hands a runner to `follow`, which turns its ticks and its end into
 * further actions. What is drawn derives from that one state, apart from the two fault texts,
 * which are kept beside it.
 */
export function ImportMail({ onStartImport, running, onSkip, onDone, onWaiting }: ImportMailProps) {
  const [state, dispatch] = useReducer(reduceImportProgress, INITIAL_IMPORT_PROGRESS);
  const [cancelFault, setCancelFault] = useState<string | null>(null);
  const [pickFault, setPickFault] = useState<string | null>(null);
  // Set only while `follow` holds a runner, and cleared again in its `finally`. `cancel` and the
  // unmount cleanup reach the runner through it.
  const runnerRef = useRef<ImportRunner | null>(null);
  // A ref and not state, because `follow` must read the current value after its awaits, when the
  // view may be gone.
  const isOpenRef = useRef(true);
  const fileInputRef = useRef<HTMLInputElement>(null);
  const actionsRef = useRef<HTMLDivElement>(null);
  const surface = importMailSurface(state, onStartImport !== undefined);
  const isRunning = state.phase === 'running';
  const isDone = state.phase === 'done' && onDone !== undefined;
  const hasEnded = state.phase === 'done' || state.phase === 'failed';

  // The name is reported only in the idle phase and only if the source could be imported, so
  // starting, finishing or failing turns it to null.
  const waiting = state.phase === 'idle' && surface.canImport ? state.sourceLabel : null;
  useEffect(() => onWaiting?.(waiting), [onWaiting, waiting]);

  // Carries one import from its beginning to its end, both for `start` and for `followRunning`. It
  // takes `begin` as a function so that a failure to begin lands in the same `catch` as a failure
  // halfway. It does not reject for either, so callers need no error handling of their own.
  const follow = async (begin: () => Promise<ImportRunner>, focus?: FocusClaim) => {
    const end = (how: ImportProgressAction) => {
      // An end that arrives after the view has closed is dropped here.
      if (!isOpenRef.current) return;
      if (focus) focus.fulfil(() => dispatch(how));
      else dispatch(how);
    };
    // Declared outside the `try` so that `finally` can reach them. If `begin` throws, `runner` is
    // still undefined and `unsubscribe` does nothing.
    let runner: ImportRunner | undefined;
    let unsubscribe = () => {};
    try {
      runner = await begin();
      // The view may have closed while `begin` was pending. The early return still passes through
      // `finally`, so the late runner is disposed without ever being subscribed to.
      if (!isOpenRef.current) return;
      runnerRef.current = runner;
      unsubscribe = runner.subscribe((tick) => dispatch({ type: 'tick', tick }));
      const counts = await runner.done;
      end({ type: 'complete', ...counts });
    } catch (error) {
      // A `WantedEnd` takes the same path as a real failure but is flagged, and `ImportStatus`
      // then shows its message as information and not as danger.
      end({
        type: 'error',
        message: shownFailure(error, 'Import failed'),
        isWanted: error instanceof WantedEnd,
      });
    } finally {
      // Runs after success, failure and early return alike. If the view closed during the import,
      // the unmount cleanup has already called `dispose` on this runner, so `dispose` must bear a
      // second call.
      unsubscribe();
      runner?.dispose?.();
      runnerRef.current = null;
    }
  };

  // As an effect event it reads `running` without making it a dependency. It is called on mount
  // only, so a `running` prop that changes later is not picked up.
  const followRunning = useEffectEvent(() => {
    if (!running) return;
    const { source, lastTick, watch } = running;
    // The label is the last part of the path, split at both kinds of slash: `C:\mail\old.mbox` and
    // `/home/mail/old.mbox` both give `old.mbox`. A split yields at least one part, which is why
    // the `!` holds.
    dispatch({ type: 'select', label: source.path.split(/[\\/]/).at(-1)!, ...source });
    // Replays what a fresh import would have dispatched, in the same order: select, start, tick.
    // The last tick shows the progress reached so far without waiting for the next one.
    dispatch({ type: 'start' });
    if (lastTick) dispatch({ type: 'tick', tick: lastTick });
    void follow(async () => watch());
  });
  // The flag is set to true again on each mount because React's strict mode runs the cleanup and
  // then the effect once more on the same refs. Leaving calls `dispose` and not `cancel`.
  useEffect(() => {
    isOpenRef.current = true;
    followRunning();
    return () => {
      isOpenRef.current = false;
      runnerRef.current?.dispose?.();
    };
  }, []);

  // Takes the last button in the row: Done when it is offered, otherwise the import button. It
  // depends on `hasEnded` alone, so ticks and other renders do not move the focus.
  useEffect(() => {
    // The button that cancelled is gone, and the one that began has done its work.
    if (hasEnded) moveFocus(actionsRef.current?.querySelector<HTMLElement>('button:last-child'));
  }, [hasEnded]);

  // A null pick clears the old fault but leaves the source chosen before in place.
  const select = (picked: PickedSource | null) => {
    setPickFault(null);
    if (picked) dispatch({ type: 'select', ...picked });
  };
  const pathOfFile = (file: File) => getBridge().accounts.getPathForFile(file);

  // Closing the dialog without a choice returns early and changes nothing. The format is worked
  // out from the label and from whether the pick is a folder.
  const chooseMail = async (kind?: 'folder') => {
    try {
      const picked = await getBridge().accounts.pickImportSource(kind);
      if (!picked) return;
      const { label, path, isDirectory } = picked;
      select({ label, path, format: detectImportFormat(label, { isDirectory }) });
    } catch (error) {
      setPickFault(shownFailure(error, 'The dialog to choose mail could not be opened.'));
    }
  };
  const takeFile = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const [file] = target.files ?? [];
    if (file) select(pickedFile(file, pathOfFile));
    // Without this reset, choosing the same file again would fire no change event. `file` has been
    // read out by then, so emptying the input does not lose it.
    target.value = '';
  };

  const start = async () => {
    const { sourceLabel, format } = state;
    if (!sourceLabel || isRunning) return;
    // A path of nothing but spaces counts as unresolved. Both refusals go through the reducer as
    // errors, so they appear where a failed import would.
    const path = state.sourcePath.trim();
    if (!onStartImport || !path) {
      dispatch({ type: 'error', message: onStartImport ? IMPORT_PATH_UNRESOLVED_MESSAGE : IMPORT_UNAVAILABLE_MESSAGE });
      return;
    }
    // Dispatched before anything is awaited, so the pickers are disabled and the progress bar is
    // shown while the runner is still being made.
    dispatch({ type: 'start' });
    setCancelFault(null);
    await follow(() => onStartImport({ path, format }), claimFocus());
  };

  // Asks the runner to stop but does not change the phase. That happens when `done` settles and
  // `follow` dispatches the end.
  const cancel = async () => {
    try {
      const answer = await runnerRef.current?.cancel();
      // Only an explicit `ok: false` is a fault. Any other answer, including none, clears the
      // message of an earlier attempt.
      setCancelFault(answer?.ok === false ? (answer.error ?? 'unknown error') : null);
    } catch (error) {
      setCancelFault(shownFailure(error, 'unknown error'));
    }
  };

  return (
    <section className="tavren-import" aria-label={surface.title}>
      <h2>{surface.title}</h2>
      <p className="tavren-step-note">{surface.subtitle}</p>
      {surface.unavailableNote && <Banner tone="info">{surface.unavailableNote}</Banner>}
      <div className="tavren-import-pickers">
        <Picker
          icon="import"
          takes="An mbox or .eml file, or a folder of mail"
          disabled={isRunning}
          onClick={() => void chooseMail()}
        >
          Choose mail…
        </Picker>
        <Picker
          icon="file"
          takes="One mbox or .eml file"
          disabled={isRunning}
          onClick={() => fileInputRef.current?.click()}
        >
          Choose file…
        </Picker>
        <Picker
          icon="folder"
          takes="A maildir, or a folder of mbox or .eml files"
          disabled={isRunning}
          onClick={() => void chooseMail('folder')}
        >
          Choose folder…
        </Picker>
        <input ref={fileInputRef} type="file" hidden aria-label="Mail file" onChange={takeFile} />
      </div>
      {pickFault && <Banner tone="danger">{pickFault}</Banner>}
      <ImportStatus state={state} />
      <VisuallyHidden>
        <span role={surface.status.role} aria-live={surface.status.live}>
          {surface.announcement}
        </span>
      </VisuallyHidden>
      {cancelFault && <Banner tone="danger">{`Couldn’t cancel the import: ${cancelFault}`}</Banner>}
      <div ref={actionsRef} className="tavren-import-actions">
        {onSkip && (
          <Button look="quiet" onClick={onSkip}>
            Skip for now
          </Button>
        )}
        {isRunning && <Button onClick={() => void cancel()}>Cancel import</Button>}
        <Button
          look={isDone ? 'plain' : 'primary'}
          disabled={!surface.canImport && !isRunning}
          isBusy={isRunning}
          onClick={() => void start()}
        >
          {surface.importLabel}
        </Button>
        {isDone && (
          <Button look="primary" onClick={onDone}>
            Done
          </Button>
        )}
      </div>
    </section>
  );
}

/** `takes` says what may be chosen there. */
function Picker({ takes, ...button }: ButtonProps & { takes: string }) {
  // The picker is drawn several times on one page, so each note needs an id of its own for
  // `aria-describedby`.
  const noteId = useId();
  return (
    <div>
      <Button {...button} aria-describedby={noteId} />
      <p id={noteId} className="tavren-step-note">
        {takes}
      </p>
    </div>
  );
}

function ImportStatus({ state }: { state: ImportProgressState }) {
  const { phase, sourceLabel, sourcePath, format, currentFile, imported, skipped, failed, error, isWanted } = state;
  // A percentage of 45 becomes a share of 0.45. Null is passed on as null and not as 0, which
  // would claim a known share.
  const percent = importProgressPercent(state);
  if (phase === 'running') {
    return (
      <div>
        <ProgressBar
          label={`Importing ${sourceLabel}`}
          share={percent === null ? null : percent / 100}
          detail={countOfTotal(state)}
        />
        {currentFile && currentFile !== sourceLabel && <p className="tavren-import-file">{currentFile}</p>}
      </div>
    );
  }
  if (phase === 'done') {
    return (
      <div>
        <ProgressBar label="Import complete" share={1} />
        <ul className="tavren-import-counts">
          <li>{`${imported} imported`}</li>
          <li>{`${skipped} skipped (already present)`}</li>
          <li>{`${failed} failed`}</li>
        </ul>
      </div>
    );
  }
  // Reached while idle or failed. The warning about a missing path is limited to the idle phase,
  // because after a failure the banner below already carries the message.
  return (
    <>
      {sourceLabel && (
        <p className="tavren-import-source">
          <TavrenIcon name={format === 'eml-dir' || format === 'maildir' ? 'folder' : 'file'} />
          {sourceLabel}
        </p>
      )}
      {sourceLabel && !sourcePath && phase === 'idle' && (
        <Banner tone="warning">{IMPORT_PATH_UNRESOLVED_MESSAGE}</Banner>
      )}
      {phase === 'failed' && <Banner tone={isWanted ? 'info' : 'danger'}>{error}</Banner>}
    </>
  );
}
