/** Where the model lies and how much room it takes. It ships with the application; nothing is ever fetched. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { failureText } from '../../shared/failureText.ts';

/** Also the version that stands with every vector: another name makes all of them count as missing. */
export const MINILM_MODEL_ID = 'Xenova/all-MiniLM-L6-v2';
/** How long its vectors are. */
export const MINILM_DIMS = 384;
const MINILM_BUNDLED_RESOURCE_DIR = 'minilm';

export const modelDirOf = (modelRoot: string, modelId: string): string => join(modelRoot, ...modelId.split('/'));

export const resolveBundledMiniLmLocalModelPath = (resourcesDir: string): string =>
  join(resourcesDir, MINILM_BUNDLED_RESOURCE_DIR);

export const resolveBundledMiniLmModelDir = (resourcesDir: string): string =>
  modelDirOf(resolveBundledMiniLmLocalModelPath(resourcesDir), MINILM_MODEL_ID);

/** Undefined where there is no model, or none that can be read. */
export function computeMiniLmModelSizeBytes(modelDir: string): number | undefined {
  if (!existsSync(modelDir)) return undefined;
  try {
    const files = readdirSync(modelDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    return files.reduce((sum, { parentPath, name }) => sum + statSync(join(parentPath, name)).size, 0);
  } catch (error) {
    const reason = failureText(error, 'no reason was given');
    console.warn('[tavren-mail] MiniLM bundled model size unreadable — reporting size unknown:', reason);
    return undefined;
  }
}
