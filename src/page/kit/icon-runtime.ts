import { render, type TemplateResult } from 'lit-html'
import { html, unsafeStatic } from 'lit-html/static.js'
import * as lucide from 'lucide-static'
import { drawn } from './html.ts'

const drawings = {
  'arrow-left': lucide.ArrowLeft,
  'arrow-right': lucide.ArrowRight,
  'audio-lines': lucide.AudioLines,
  bookmark: lucide.Bookmark,
  calendar: lucide.Calendar,
  captions: lucide.Captions,
  check: lucide.Check,
  'chevron-down': lucide.ChevronDown,
  'chevron-left': lucide.ChevronLeft,
  'chevron-right': lucide.ChevronRight,
  'chevron-up': lucide.ChevronUp,
  'circle-check': lucide.CircleCheck,
  'circle-help': lucide.CircleHelp,
  'circle-question-mark': lucide.CircleQuestionMark,
  'circle-x': lucide.CircleX,
  clapperboard: lucide.Clapperboard,
  clock: lucide.Clock,
  'credit-card': lucide.CreditCard,
  download: lucide.Download,
  ellipsis: lucide.Ellipsis,
  expand: lucide.Expand,
  'external-link': lucide.ExternalLink,
  eye: lucide.Eye,
  'eye-off': lucide.EyeOff,
  film: lucide.Film,
  folder: lucide.Folder,
  'folder-open': lucide.FolderOpen,
  'grid-2x2': lucide.Grid2x2,
  image: lucide.Image,
  images: lucide.Images,
  info: lucide.Info,
  layers: lucide.Layers,
  list: lucide.List,
  'loader-circle': lucide.LoaderCircle,
  'log-in': lucide.LogIn,
  'log-out': lucide.LogOut,
  maximize: lucide.Maximize,
  merge: lucide.Merge,
  mic: lucide.Mic,
  minimize: lucide.Minimize,
  minus: lucide.Minus,
  music: lucide.Music,
  package: lucide.Package,
  palette: lucide.Palette,
  pause: lucide.Pause,
  pencil: lucide.Pencil,
  'pencil-line': lucide.PencilLine,
  play: lucide.Play,
  plus: lucide.Plus,
  'qr-code': lucide.QrCode,
  'refresh-cw': lucide.RefreshCw,
  scissors: lucide.Scissors,
  search: lucide.Search,
  send: lucide.Send,
  settings: lucide.Settings,
  shirt: lucide.Shirt,
  shuffle: lucide.Shuffle,
  'sliders-horizontal': lucide.SlidersHorizontal,
  sparkles: lucide.Sparkles,
  'trash-2': lucide.Trash2,
  type: lucide.Type,
  upload: lucide.Upload,
  user: lucide.User,
  users: lucide.Users,
  video: lucide.Video,
  'volume-2': lucide.Volume2,
  'volume-x': lucide.VolumeX,
  wallet: lucide.Wallet,
  x: lucide.X,
}

/** Drawn for this application: the voice as bars, and a bin that something goes into. */
const own = {
  brand: '<path d="M4 13.5v2M8 10v8M12 4.5v4M12 12.5v8M16 8v2M16 14v4.5M20 12.5v2.5"/>',
  'trash-in':
    '<path d="M5.2 10.5l.9 9.2A1.8 1.8 0 0 0 7.9 21.4h8.2a1.8 1.8 0 0 0 1.8-1.7l.9-9.2M2.6 8.4L8 5.6M3.9 5.2l1.9-1M12.4 2.4v9.4M9.4 9l3 3 3-3M10.2 15.4v2.8M13.8 15.4v2.8"/>',
}

/** The routes have icons under their own names. */
const aliases = {
  assets: 'images',
  batch: 'grid-2x2',
  sounds: 'music',
  ai: 'sparkles',
  persona: 'user',
  account: 'user',
  platforms: 'users',
  tasks: 'clapperboard',
  creationQueue: 'list',
  publishQueue: 'send',
  roadmap: 'play',
} as const

export type IconName = keyof typeof drawings | keyof typeof own | keyof typeof aliases

const inner = (drawing: string) =>
  drawing.slice(drawing.indexOf('>') + 1, drawing.lastIndexOf('</svg>')).replace(/\s*\n\s*/g, '')
const table = new Map([
  ...Object.entries(drawings).map(([name, drawing]) => [name, inner(drawing)] as const),
  ...Object.entries(own),
])

function svg(name: string, classes = ''): string {
  const drawing = table.get(aliases[name as keyof typeof aliases] ?? name) ?? table.get('circle-question-mark')
  const names = `ui-icon ${classes.replace(/[^\w\s-]/g, '')}`.trim()
  const pen = 'fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round"'
  return `<svg class="${names}" viewBox="0 0 24 24" ${pen} aria-hidden="true">${drawing}</svg>`
}

/** Icons as text, for markup that is put together elsewhere. */
export const kestoIcons = { names: Object.keys(drawings), svg }

/** A template of its own for each icon: a list with hundreds of them reads it once. */
export const icon = (name: IconName, classes?: string): TemplateResult => html`${unsafeStatic(svg(name, classes))}`

/** Changes the icon of a button that is drawn without content, such as one that plays and pauses. */
export const putIcon = (button: HTMLElement, name: IconName) => render(icon(name), button)

/** The icon that such a button begins with; later drawings leave it as it is. */
export const firstIcon = (name: IconName) => drawn(button => button.firstChild || putIcon(button, name))
