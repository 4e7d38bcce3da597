/** The main process reads letters of plain text in the same way. */
export { plainTextOf, plainTextToEditorHtml } from '../../../shared/compose/plainText.ts';
