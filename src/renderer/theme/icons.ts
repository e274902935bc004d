/*
 * Collects the icons that the interface can show into one table, from which both the lookup at run
 * time and the type of valid names are derived. The Icon component finds a drawing here by its
 * name, and other modules can import just the type to have their names checked. The key in the
 * table is the local import name, which can differ from the name in the path: BarChart3 comes from
 * chart-column, and FileEdit from file-pen. Renaming an import therefore renames the icon for its
 * users, and a stored name that is no longer found shows an empty placeholder.
 */
import AlarmClock from 'lucide-react/icons/alarm-clock'
import AppWindow from 'lucide-react/icons/app-window'
import ArrowDown from 'lucide-react/icons/arrow-down'
import ArrowDownToDot from 'lucide-react/icons/arrow-down-to-dot'
import ArrowLeft from 'lucide-react/icons/arrow-left'
import ArrowUp from 'lucide-react/icons/arrow-up'
import ArrowUpFromDot from 'lucide-react/icons/arrow-up-from-dot'
import AtSign from 'lucide-react/icons/at-sign'
import Ban from 'lucide-react/icons/ban'
import Bell from 'lucide-react/icons/bell'
import BellOff from 'lucide-react/icons/bell-off'
import Blocks from 'lucide-react/icons/blocks'
import Book from 'lucide-react/icons/book'
import BookMarked from 'lucide-react/icons/book-marked'
import BookOpen from 'lucide-react/icons/book-open'
import BookText from 'lucide-react/icons/book-text'
import Bot from 'lucide-react/icons/bot'
import Box from 'lucide-react/icons/box'
import Brain from 'lucide-react/icons/brain'
import Bug from 'lucide-react/icons/bug'
import Calendar from 'lucide-react/icons/calendar'
import CalendarClock from 'lucide-react/icons/calendar-clock'
import BarChart3 from 'lucide-react/icons/chart-column'
import Check from 'lucide-react/icons/check'
import ChevronDown from 'lucide-react/icons/chevron-down'
import ChevronLeft from 'lucide-react/icons/chevron-left'
import ChevronRight from 'lucide-react/icons/chevron-right'
import Circle from 'lucide-react/icons/circle'
import CheckCircle2 from 'lucide-react/icons/circle-check'
import XCircle from 'lucide-react/icons/circle-x'
import Clapperboard from 'lucide-react/icons/clapperboard'
import ClipboardList from 'lucide-react/icons/clipboard-list'
import Clock from 'lucide-react/icons/clock'
import Cloud from 'lucide-react/icons/cloud'
import Code from 'lucide-react/icons/code'
import Coffee from 'lucide-react/icons/coffee'
import Coins from 'lucide-react/icons/coins'
import Container from 'lucide-react/icons/container'
import Database from 'lucide-react/icons/database'
import Delete from 'lucide-react/icons/delete'
import Download from 'lucide-react/icons/download'
import Eraser from 'lucide-react/icons/eraser'
import ExternalLink from 'lucide-react/icons/external-link'
import Eye from 'lucide-react/icons/eye'
import EyeOff from 'lucide-react/icons/eye-off'
import FastForward from 'lucide-react/icons/fast-forward'
import File from 'lucide-react/icons/file'
import FileArchive from 'lucide-react/icons/file-archive'
import FileBraces from 'lucide-react/icons/file-braces'
import FileChartColumn from 'lucide-react/icons/file-chart-column'
import FileCode from 'lucide-react/icons/file-code'
import FileCog from 'lucide-react/icons/file-cog'
import FileJson from 'lucide-react/icons/file-json'
import FileKey from 'lucide-react/icons/file-key'
import FileLock from 'lucide-react/icons/file-lock'
import FileMusic from 'lucide-react/icons/file-music'
import FileEdit from 'lucide-react/icons/file-pen'
import FilePlus from 'lucide-react/icons/file-plus'
import FileSpreadsheet from 'lucide-react/icons/file-spreadsheet'
import FileTerminal from 'lucide-react/icons/file-terminal'
import FileText from 'lucide-react/icons/file-text'
import FileVideoCamera from 'lucide-react/icons/file-video-camera'
import Files from 'lucide-react/icons/files'
import Film from 'lucide-react/icons/film'
import Flame from 'lucide-react/icons/flame'
import FlaskConical from 'lucide-react/icons/flask-conical'
import Folder from 'lucide-react/icons/folder'
import FolderOpen from 'lucide-react/icons/folder-open'
import FolderPlus from 'lucide-react/icons/folder-plus'
import Gem from 'lucide-react/icons/gem'
import Gift from 'lucide-react/icons/gift'
import GitBranch from 'lucide-react/icons/git-branch'
import Globe from 'lucide-react/icons/globe'
import Hammer from 'lucide-react/icons/hammer'
import Hash from 'lucide-react/icons/hash'
import Heart from 'lucide-react/icons/heart'
import History from 'lucide-react/icons/history'
import Image from 'lucide-react/icons/image'
import Inbox from 'lucide-react/icons/inbox'
import Info from 'lucide-react/icons/info'
import Keyboard from 'lucide-react/icons/keyboard'
import Laptop from 'lucide-react/icons/laptop'
import Lightbulb from 'lucide-react/icons/lightbulb'
import Link from 'lucide-react/icons/link'
import Lock from 'lucide-react/icons/lock'
import LogOut from 'lucide-react/icons/log-out'
import Mail from 'lucide-react/icons/mail'
import Maximize from 'lucide-react/icons/maximize'
import Megaphone from 'lucide-react/icons/megaphone'
import MessageSquare from 'lucide-react/icons/message-square'
import Mic from 'lucide-react/icons/mic'
import Microscope from 'lucide-react/icons/microscope'
import Minus from 'lucide-react/icons/minus'
import Monitor from 'lucide-react/icons/monitor'
import Newspaper from 'lucide-react/icons/newspaper'
import Package from 'lucide-react/icons/package'
import Palette from 'lucide-react/icons/palette'
import PanelLeftClose from 'lucide-react/icons/panel-left-close'
import PanelLeftOpen from 'lucide-react/icons/panel-left-open'
import PanelRightClose from 'lucide-react/icons/panel-right-close'
import PanelRightOpen from 'lucide-react/icons/panel-right-open'
import Paperclip from 'lucide-react/icons/paperclip'
import Pause from 'lucide-react/icons/pause'
import Pen from 'lucide-react/icons/pen'
import Pencil from 'lucide-react/icons/pencil'
import Pin from 'lucide-react/icons/pin'
import Play from 'lucide-react/icons/play'
import Plug from 'lucide-react/icons/plug'
import Plus from 'lucide-react/icons/plus'
import Presentation from 'lucide-react/icons/presentation'
import Puzzle from 'lucide-react/icons/puzzle'
import RedoDot from 'lucide-react/icons/redo-dot'
import RefreshCw from 'lucide-react/icons/refresh-cw'
import Replace from 'lucide-react/icons/replace'
import ReplaceAll from 'lucide-react/icons/replace-all'
import Rocket from 'lucide-react/icons/rocket'
import RotateCcw from 'lucide-react/icons/rotate-ccw'
import RotateCw from 'lucide-react/icons/rotate-cw'
import Ruler from 'lucide-react/icons/ruler'
import Save from 'lucide-react/icons/save'
import Scissors from 'lucide-react/icons/scissors'
import ScrollText from 'lucide-react/icons/scroll-text'
import Search from 'lucide-react/icons/search'
import Settings2 from 'lucide-react/icons/settings-2'
import Shield from 'lucide-react/icons/shield'
import ShieldCheck from 'lucide-react/icons/shield-check'
import Smartphone from 'lucide-react/icons/smartphone'
import Sparkles from 'lucide-react/icons/sparkles'
import Square from 'lucide-react/icons/square'
import SquareSplitHorizontal from 'lucide-react/icons/square-split-horizontal'
import SquarePen from 'lucide-react/icons/square-pen'
import Star from 'lucide-react/icons/star'
import Target from 'lucide-react/icons/target'
import Terminal from 'lucide-react/icons/terminal'
import TextAlignJustify from 'lucide-react/icons/text-align-justify'
import Theater from 'lucide-react/icons/theater'
import ThumbsDown from 'lucide-react/icons/thumbs-down'
import ThumbsUp from 'lucide-react/icons/thumbs-up'
import Timer from 'lucide-react/icons/timer'
import Trash2 from 'lucide-react/icons/trash-2'
import TrendingDown from 'lucide-react/icons/trending-down'
import TrendingUp from 'lucide-react/icons/trending-up'
import AlertTriangle from 'lucide-react/icons/triangle-alert'
import Type from 'lucide-react/icons/type'
import User from 'lucide-react/icons/user'
import Users from 'lucide-react/icons/users'
import Wrench from 'lucide-react/icons/wrench'
import X from 'lucide-react/icons/x'
import Zap from 'lucide-react/icons/zap'
import { AiRobot, CrystalBall, Sloth } from './ownIcons'
import type { ComponentType, SVGProps } from 'react'

/**
 * The props that each drawing must accept, whether it comes from lucide or from ownIcons. The ref
 * is left out here as it is in Icon's props, so Icon can pass its remaining props on. The own
 * icons declare only size and className, yet they fit this type, since a component may ignore
 * props that it is given. For them the strokeWidth that Icon passes has no effect.
 */
type Drawing = ComponentType<Omit<SVGProps<SVGSVGElement>, 'ref'> & { size?: number }>

/**
 * Returns its argument unchanged and exists for the type checker. Each value must be a Drawing,
 * while Name is inferred from the keys, so the exact names are kept. Declaring the table as
 * Record<string, Drawing> would check the values as well, but IconName would then accept any
 * string, and a misspelled name would go unnoticed until the placeholder appeared. As a const, it
 * has to be defined above the table, which calls it while the module loads.
 */
const named = <Name extends string>(drawings: Record<Name, Drawing>) => drawings

/** All available icons by name. Each is imported separately, so add a line here for a new one. */
export const drawings = named({
  AiRobot,
  AlarmClock,
  AlertTriangle,
  AppWindow,
  ArrowDown,
  ArrowDownToDot,
  ArrowLeft,
  ArrowUp,
  ArrowUpFromDot,
  AtSign,
  Ban,
  BarChart3,
  Bell,
  BellOff,
  Blocks,
  Book,
  BookMarked,
  BookOpen,
  BookText,
  Bot,
  Box,
  Brain,
  Bug,
  Calendar,
  CalendarClock,
  Check,
  CheckCircle2,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  Circle,
  Clapperboard,
  ClipboardList,
  Clock,
  Cloud,
  Code,
  Coffee,
  Coins,
  Container,
  CrystalBall,
  Database,
  Delete,
  Download,
  Eraser,
  ExternalLink,
  Eye,
  EyeOff,
  FastForward,
  File,
  FileArchive,
  FileBraces,
  FileChartColumn,
  FileCode,
  FileCog,
  FileEdit,
  FileJson,
  FileKey,
  FileLock,
  FileMusic,
  FilePlus,
  FileSpreadsheet,
  FileTerminal,
  FileText,
  FileVideoCamera,
  Files,
  Film,
  Flame,
  FlaskConical,
  Folder,
  FolderOpen,
  FolderPlus,
  Gem,
  Gift,
  GitBranch,
  Globe,
  Hammer,
  Hash,
  Heart,
  History,
  Image,
  Inbox,
  Info,
  Keyboard,
  Laptop,
  Lightbulb,
  Link,
  Lock,
  LogOut,
  Mail,
  Maximize,
  Megaphone,
  MessageSquare,
  Mic,
  Microscope,
  Minus,
  Monitor,
  Newspaper,
  Package,
  Palette,
  PanelLeftClose,
  PanelLeftOpen,
  PanelRightClose,
  PanelRightOpen,
  Paperclip,
  Pause,
  Pen,
  Pencil,
  Pin,
  Play,
  Plug,
  Plus,
  Presentation,
  Puzzle,
  RedoDot,
  RefreshCw,
  Replace,
  ReplaceAll,
  Rocket,
  RotateCcw,
  RotateCw,
  Ruler,
  Save,
  Scissors,
  ScrollText,
  Search,
  Settings2,
  Shield,
  ShieldCheck,
  Sloth,
  Smartphone,
  Sparkles,
  Square,
  SquareSplitHorizontal,
  SquarePen,
  Star,
  Target,
  Terminal,
  TextAlignJustify,
  Theater,
  ThumbsDown,
  ThumbsUp,
  Timer,
  Trash2,
  TrendingDown,
  TrendingUp,
  Type,
  User,
  Users,
  Wrench,
  X,
  XCircle,
  Zap,
})

/**
 * The union of the table's keys, such as 'File' | 'FileText', so it follows the table without a
 * second list. Removing an icon makes code that names it through this type fail to compile, as in
 * the table of artifact types. Names that are only known at run time aren't covered; Icon checks
 * those with Object.hasOwn before it uses them.
 */
export type IconName = keyof typeof drawings
