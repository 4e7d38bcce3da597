/** Shows the picture that a view's state has earned, or nothing at all. */
import { useSyncExternalStore } from 'react';
import { DirectedIcon } from './direction.tsx';
import type { IconName, SceneName } from './names.ts';
import { SCENES } from './scenes.tsx';
import { resolveEmptyVisual, type EmptyVisualInput } from './visualState.ts';

type ThemeVariant = 'dark' | 'light';

/**
 * Anything but `light` counts as dark, also a missing attribute.
 */
const readTheme = (): ThemeVariant => (document.documentElement.dataset['theme'] === 'light' ? 'light' : 'dark');

function watchTheme(changed: () => void): () => void {
  const observer = new MutationObserver(changed);
  observer.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  return () => observer.disconnect();
}

/**
 * Both functions stand outside the hook, so they are the same at each render and React does not
 * subscribe anew each time.
 */
export const useThemeVariant = (): ThemeVariant => useSyncExternalStore(watchTheme, readTheme);

export interface EmptyStateVisualProps {
  visual: EmptyVisualInput;
  isCompact?: boolean;
}

/**
 * `isCompact` changes scenes and ornaments only; an icon stays at 24 px.
 */
export function EmptyStateVisual({ visual, isCompact = false }: EmptyStateVisualProps) {
  const resolved = resolveEmptyVisual(visual);
  switch (resolved.kind) {
    case 'scene':
      return <SceneView name={resolved.id} isCompact={isCompact} />;
    case 'ornament':
      return <EmptyMark icon={resolved.id} isCompact={isCompact} />;
    case 'icon':
      return (
        <span className="tavren-visual-icon" data-visual-id={resolved.id} aria-hidden="true">
          <DirectedIcon name={resolved.id} size={24} />
        </span>
      );
    case 'text':
      return null;
  }
}

const COMPACT_HEIGHT = 64;

function SceneView({ name, isCompact }: { name: SceneName; isCompact: boolean }) {
  const { width, height, drawing } = SCENES[name];
  // A scene of 192 by 128 gets the scale 0.5 and is drawn at 96 by 64. The `viewBox` keeps the
  // full measures, so the drawing shrinks with its frame.
  const scale = isCompact ? COMPACT_HEIGHT / height : 1;
  return (
    <svg
      className="tavren-scene"
      data-visual-id={name}
      data-theme-variant={useThemeVariant()}
      width={width * scale}
      height={height * scale}
      viewBox={`0 0 ${width} ${height}`}
      aria-hidden="true"
    >
      {drawing}
    </svg>
  );
}

/** Two quiet rings with the icon of what is empty in them. */
function EmptyMark({ icon, isCompact }: { icon: IconName; isCompact: boolean }) {
  // The `viewBox` stays at 88, so the rings shrink with the size: at 64 px the outer radius of
  // 43.4 becomes about 31.6. The icon keeps its 24 px.
  const size = isCompact ? 64 : 88;
  return (
    <span className="tavren-empty-mark" data-visual-id={icon} aria-hidden="true" style={{ width: size, height: size }}>
      <svg width={size} height={size} viewBox="0 0 88 88">
        <circle cx="44" cy="44" r="43.4" />
        <circle cx="44" cy="44" r="30" />
      </svg>
      <DirectedIcon name={icon} size={24} />
    </span>
  );
}
