/** What the icons of the program stand for, and the drawing that each concept takes. */
import Archive from 'lucide-react/icons/archive';
import ArrowLeft from 'lucide-react/icons/arrow-left';
import Baseline from 'lucide-react/icons/baseline';
import Bell from 'lucide-react/icons/bell';
import BellOff from 'lucide-react/icons/bell-off';
import Bold from 'lucide-react/icons/bold';
import Calendar from 'lucide-react/icons/calendar';
import CalendarPlus from 'lucide-react/icons/calendar-plus';
import Check from 'lucide-react/icons/check';
import CheckCheck from 'lucide-react/icons/check-check';
import ChevronDown from 'lucide-react/icons/chevron-down';
import ChevronLeft from 'lucide-react/icons/chevron-left';
import ChevronRight from 'lucide-react/icons/chevron-right';
import ChevronUp from 'lucide-react/icons/chevron-up';
import Circle from 'lucide-react/icons/circle';
import CircleAlert from 'lucide-react/icons/circle-alert';
import CircleCheck from 'lucide-react/icons/circle-check';
import CircleDashed from 'lucide-react/icons/circle-dashed';
import CircleDotDashed from 'lucide-react/icons/circle-dot-dashed';
import CircleUser from 'lucide-react/icons/circle-user';
import ClipboardCheck from 'lucide-react/icons/clipboard-check';
import Clock from 'lucide-react/icons/clock';
import ClockAlert from 'lucide-react/icons/clock-alert';
import Cloud from 'lucide-react/icons/cloud';
import CloudOff from 'lucide-react/icons/cloud-off';
import Code from 'lucide-react/icons/code';
import CodeXml from 'lucide-react/icons/code-xml';
import Contact from 'lucide-react/icons/contact';
import Copy from 'lucide-react/icons/copy';
import Crown from 'lucide-react/icons/crown';
import Database from 'lucide-react/icons/database';
import Download from 'lucide-react/icons/download';
import Ellipsis from 'lucide-react/icons/ellipsis';
import ExternalLink from 'lucide-react/icons/external-link';
import Eye from 'lucide-react/icons/eye';
import EyeOff from 'lucide-react/icons/eye-off';
import File from 'lucide-react/icons/file';
import FileArchive from 'lucide-react/icons/file-archive';
import FileHeadphone from 'lucide-react/icons/file-headphone';
import FileImage from 'lucide-react/icons/file-image';
import FilePen from 'lucide-react/icons/file-pen';
import FilePlay from 'lucide-react/icons/file-play';
import FileSpreadsheet from 'lucide-react/icons/file-spreadsheet';
import FileText from 'lucide-react/icons/file-text';
import Folder from 'lucide-react/icons/folder';
import FolderInput from 'lucide-react/icons/folder-input';
import FolderOutput from 'lucide-react/icons/folder-output';
import FolderPlus from 'lucide-react/icons/folder-plus';
import FolderSymlink from 'lucide-react/icons/folder-symlink';
import Forward from 'lucide-react/icons/forward';
import Heading1 from 'lucide-react/icons/heading-1';
import Heading2 from 'lucide-react/icons/heading-2';
import Image from 'lucide-react/icons/image';
import Inbox from 'lucide-react/icons/inbox';
import Info from 'lucide-react/icons/info';
import Italic from 'lucide-react/icons/italic';
import KeyRound from 'lucide-react/icons/key-round';
import LayoutTemplate from 'lucide-react/icons/layout-template';
import Lightbulb from 'lucide-react/icons/lightbulb';
import Link from 'lucide-react/icons/link';
import List from 'lucide-react/icons/list';
import ListFilter from 'lucide-react/icons/list-filter';
import ListOrdered from 'lucide-react/icons/list-ordered';
import Lock from 'lucide-react/icons/lock';
import LockOpen from 'lucide-react/icons/lock-open';
import Mail from 'lucide-react/icons/mail';
import MailCheck from 'lucide-react/icons/mail-check';
import MailDot from 'lucide-react/icons/mail-dot';
import MailClock from 'lucide-react/icons/mail-clock';
import MailX from 'lucide-react/icons/mail-x';
import Mails from 'lucide-react/icons/mails';
import MapPin from 'lucide-react/icons/map-pin';
import MessageCircle from 'lucide-react/icons/message-circle';
import MessagesSquare from 'lucide-react/icons/messages-square';
import Mic from 'lucide-react/icons/mic';
import Newspaper from 'lucide-react/icons/newspaper';
import OctagonAlert from 'lucide-react/icons/octagon-alert';
import PanelLeft from 'lucide-react/icons/panel-left';
import Paperclip from 'lucide-react/icons/paperclip';
import Pencil from 'lucide-react/icons/pencil';
import PictureInPicture2 from 'lucide-react/icons/picture-in-picture-2';
import Pin from 'lucide-react/icons/pin';
import Plus from 'lucide-react/icons/plus';
import Printer from 'lucide-react/icons/printer';
import Redo2 from 'lucide-react/icons/redo-2';
import RefreshCw from 'lucide-react/icons/refresh-cw';
import RemoveFormatting from 'lucide-react/icons/remove-formatting';
import Repeat from 'lucide-react/icons/repeat';
import Reply from 'lucide-react/icons/reply';
import ReplyAll from 'lucide-react/icons/reply-all';
import Save from 'lucide-react/icons/save';
import Search from 'lucide-react/icons/search';
import Send from 'lucide-react/icons/send';
import SendHorizontal from 'lucide-react/icons/send-horizontal';
import ServerCog from 'lucide-react/icons/server-cog';
import Settings from 'lucide-react/icons/settings';
import ShieldAlert from 'lucide-react/icons/shield-alert';
import ShieldBan from 'lucide-react/icons/shield-ban';
import ShieldCheck from 'lucide-react/icons/shield-check';
import SlidersHorizontal from 'lucide-react/icons/sliders-horizontal';
import Sparkle from 'lucide-react/icons/sparkle';
import SquarePen from 'lucide-react/icons/square-pen';
import Star from 'lucide-react/icons/star';
import Stethoscope from 'lucide-react/icons/stethoscope';
import Strikethrough from 'lucide-react/icons/strikethrough';
import SunMoon from 'lucide-react/icons/sun-moon';
import Table from 'lucide-react/icons/table';
import Tag from 'lucide-react/icons/tag';
import TextAlignCenter from 'lucide-react/icons/text-align-center';
import TextAlignEnd from 'lucide-react/icons/text-align-end';
import TextAlignStart from 'lucide-react/icons/text-align-start';
import TextQuote from 'lucide-react/icons/text-quote';
import Trash2 from 'lucide-react/icons/trash-2';
import TreePalm from 'lucide-react/icons/tree-palm';
import TriangleAlert from 'lucide-react/icons/triangle-alert';
import Underline from 'lucide-react/icons/underline';
import Undo2 from 'lucide-react/icons/undo-2';
import Unlink from 'lucide-react/icons/unlink';
import Users from 'lucide-react/icons/users';
import WifiOff from 'lucide-react/icons/wifi-off';
import Workflow from 'lucide-react/icons/workflow';
import X from 'lucide-react/icons/x';

// Each is imported on its own: the package's main entry holds thousands, and loading it would slow every test.
export const ICONS = {
  about: Info,
  accept: Check,
  account: CircleUser,
  add: Plus,
  'ai-marker': Sparkle,
  'align-center': TextAlignCenter,
  'align-end': TextAlignEnd,
  'align-start': TextAlignStart,
  appearance: SunMoon,
  archive: Archive,
  'arrow-back': ArrowLeft,
  assistant: MessageCircle,
  attachments: Paperclip,
  attendees: Users,
  'auth-expired': KeyRound,
  calendar: Calendar,
  'calendar-add': CalendarPlus,
  'chevron-down': ChevronDown,
  'chevron-end': ChevronRight,
  'chevron-start': ChevronLeft,
  'chevron-up': ChevronUp,
  'clear-format': RemoveFormatting,
  close: X,
  'cloud-unreachable': CloudOff,
  code: Code,
  compose: SquarePen,
  contacts: Contact,
  copy: Copy,
  data: Database,
  delete: Trash2,
  diagnostics: Stethoscope,
  digest: Newspaper,
  download: Download,
  drafts: FilePen,
  edit: Pencil,
  export: FolderOutput,
  file: File,
  'file-archive': FileArchive,
  'file-audio': FileHeadphone,
  'file-image': FileImage,
  'file-sheet': FileSpreadsheet,
  'file-text': FileText,
  'file-video': FilePlay,
  filter: ListFilter,
  folder: Folder,
  'folder-add': FolderPlus,
  'format-bold': Bold,
  'format-heading-1': Heading1,
  'format-heading-2': Heading2,
  'format-italic': Italic,
  'format-quote': TextQuote,
  'format-strikethrough': Strikethrough,
  'format-underline': Underline,
  forward: Forward,
  general: SlidersHorizontal,
  hide: EyeOff,
  import: FolderInput,
  inbox: Inbox,
  'injection-scan': ShieldAlert,
  'insert-image': Image,
  'insert-table': Table,
  label: Tag,
  link: Link,
  list: List,
  'list-bullet': List,
  'list-numbered': ListOrdered,
  location: MapPin,
  lock: Lock,
  mail: Mail,
  'mail-all': Mails,
  'mark-all-read': CheckCheck,
  'mark-read': MailCheck,
  'mark-unread': MailDot,
  mic: Mic,
  more: Ellipsis,
  move: FolderSymlink,
  mute: BellOff,
  'not-spam': ShieldCheck,
  notifications: Bell,
  offline: WifiOff,
  'open-external': ExternalLink,
  'out-of-office': TreePalm,
  outbox: MailClock,
  pin: Pin,
  popout: PictureInPicture2,
  print: Printer,
  redo: Redo2,
  refresh: RefreshCw,
  repeat: Repeat,
  reply: Reply,
  'reply-all': ReplyAll,
  'review-before-send': ClipboardCheck,
  rules: Workflow,
  save: Save,
  search: Search,
  select: Circle,
  send: Send,
  sent: SendHorizontal,
  settings: Settings,
  show: Eye,
  sidebar: PanelLeft,
  snooze: Clock,
  spam: OctagonAlert,
  star: Star,
  'status-danger': CircleAlert,
  'status-info': Info,
  'status-success': CircleCheck,
  'status-warning': TriangleAlert,
  suggestion: Lightbulb,
  'sync-active': RefreshCw,
  'sync-engine': ServerCog,
  'sync-ok': CircleCheck,
  'sync-stalled': ClockAlert,
  'sync-unconfirmed': CircleDotDashed,
  'sync-unknown': CircleDashed,
  'tavren-cloud': Cloud,
  templates: LayoutTemplate,
  'text-colour': Baseline,
  thread: MessagesSquare,
  'tracker-blocked': ShieldBan,
  'trackers-clean': ShieldCheck,
  trash: Trash2,
  undo: Undo2,
  unlink: Unlink,
  unlock: LockOpen,
  unsubscribe: MailX,
  'view-source': CodeXml,
  vip: Crown,
};

/**
 * The keys of `ICONS` are the whole list of names, so an added entry can be asked for at once and
 * a removed one fails to compile wherever it is still used, `MIRRORED_ICONS` included. This works
 * because `ICONS` has no type annotation: typed as a record of strings, its keys would widen to
 * `string` and a misspelt name would pass. Names stand for concepts, not drawings: `delete` and
 * `trash` both take `Trash2`, and either can change without the other. Since `names.ts` imports
 * this as a type only, `visualState.ts` can use the names without loading any drawing.
 */
export type IconName = keyof typeof ICONS;

/**
 * The icons whose meaning has a direction: they are turned round where text runs from right to left. The window itself is laid
 * out from left to right then too, so those that point to a place in it are none of them.
 */
export const MIRRORED_ICONS: ReadonlySet<IconName> = new Set([
  'align-end',
  'align-start',
  'export',
  'format-quote',
  'forward',
  'import',
  'list',
  'list-bullet',
  'move',
  'open-external',
  'popout',
  'redo',
  'reply',
  'reply-all',
  'send',
  'sent',
  'undo',
]);
