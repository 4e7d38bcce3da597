/** The main process reads letters of plain text in the same way. */
export {
  isTypedText,
  plainTextOf,
  plainTextToEditorHtml,
  typedTextOf,
  typedTextToHtml,
} from '../../../shared/compose/plainText.ts';
