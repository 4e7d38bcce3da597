/** The window's short notices. Any code may show one; `ToastHost` draws them. */
import { useSyncExternalStore } from 'react';
import { createStore } from '../createStore.ts';

export type ToastVariant = 'info' | 'success' | 'danger';

export interface ToastUndo {
  onUndo(): void | Promise<unknown>;
}

export interface ToastAction {
  label: string;
  run(): void;
}

export interface ToastInput {
  message: string;
  variant?: ToastVariant;
  undo?: ToastUndo;
  action?: ToastAction;
  /** Infinity keeps the toast until it is dismissed. */
  durationMs?: number;
  /** What was tried. Whoever tries it again is past this word on it. */
  about?: string;
}

export interface Toast {
  readonly id: string;
  readonly variant: ToastVariant;
  readonly message: string;
  readonly undo?: ToastUndo;
  readonly action?: ToastAction;
  readonly about?: string;
  readonly createdAt: number;
  readonly expiresAt: number;
}

type ToastOptions = Pick<ToastInput, 'undo' | 'action' | 'durationMs' | 'about'>;

export const DEFAULT_TOAST_MS = 5_000;
export const DEFAULT_UNDO_WINDOW_MS = 8_000;

function createToasts() {
  const { snapshot, subscribe, set } = createStore<readonly Toast[]>([]);
  const expiries = new Map<string, ReturnType<typeof setTimeout>>();
  let lastNumber = 0;

  function remove(id: string): Toast | undefined {
    const toast = snapshot().find((shown) => shown.id === id);
    if (!toast) return undefined;
    clearTimeout(expiries.get(id));
    expiries.delete(id);
    set(snapshot().filter((shown) => shown !== toast));
    return toast;
  }

  function show({ message, variant = 'info', undo, action, durationMs, about }: ToastInput): string {
    lastNumber += 1;
    const id = `toast-${lastNumber}`;
    const wantedMs = durationMs ?? (undo || action ? DEFAULT_UNDO_WINDOW_MS : DEFAULT_TOAST_MS);
    const shownMs = Number.isFinite(wantedMs) ? Math.max(0, wantedMs) : Infinity;
    const createdAt = Date.now();
    set([...snapshot(), { id, variant, message, undo, action, about, createdAt, expiresAt: createdAt + shownMs }]);
    if (shownMs !== Infinity) expiries.set(id, setTimeout(remove, shownMs, id));
    return id;
  }

  return {
    snapshot,
    subscribe,
    show,
    success: (message: string, options?: ToastOptions) => show({ ...options, message, variant: 'success' }),
    info: (message: string, options?: ToastOptions) => show({ ...options, message, variant: 'info' }),
    danger: (message: string, options?: ToastOptions) => show({ ...options, message, variant: 'danger' }),
    /** It stays where it is, and says something else. */
    reword(id: string, message: string): void {
      if (snapshot().some((toast) => toast.id === id && toast.message !== message)) {
        set(snapshot().map((toast) => (toast.id === id ? { ...toast, message } : toast)));
      }
    },
    /** Takes a toast away without running its undo. */
    dismiss: (id: string): void => void remove(id),
    dismissAbout(what: string): void {
      for (const { id, about } of snapshot()) if (about === what) remove(id);
    },
    /** Runs a toast's undo once. Whoever offered it reports a failed undo; here nobody could. */
    undo(id: string): void {
      const undo = remove(id)?.undo;
      if (undo) void Promise.try(() => undo.onUndo()).catch(() => {});
    },
    /** Runs a toast's action, which takes the toast's place. */
    act: (id: string): void => remove(id)?.action?.run(),
    clear(): void {
      for (const expiry of expiries.values()) clearTimeout(expiry);
      expiries.clear();
      if (snapshot().length > 0) set([]);
    },
  };
}

export const toasts = createToasts();

export function useToasts(): readonly Toast[] {
  return useSyncExternalStore(toasts.subscribe, toasts.snapshot, toasts.snapshot);
}
