/** The components, words and helpers that screens are composed of. The styles start with `tokens.css`. */
export { EnvChip, ToolChip, ToolChipAdd } from './containers/chips'
export { List, ListRow, type ListRowProps } from './containers/list'
export { Foot, Pane, PaneBody, PaneHead, PaneSection, Panes } from './containers/pane'
export { Card, CardTitle, Drawer, Panel, SettingsSection } from './containers/panels'
export { PictureCard, Plate } from './containers/picture-card'
export { Table, TBody, TD, TH, THead, TR } from './containers/table'
export * from './controls'
export { cx } from './cx'
export { Avatar } from './display/avatar'
export { ChartHead } from './display/chart-head'
export { Command, withCommands } from './display/commands'
export { type KVItem, KVList } from './display/kv-list'
export { LinkedText } from './display/linked-text'
export { Loading } from './display/loading'
export { Banner, InlineAlert, type NoticeTone, Toast } from './display/notices'
export { EmptyState, PageHeader } from './display/page'
export { Badge, Pill, StalePill, StatusDot, StatusPill } from './display/pills'
export { ProgressBar, SegmentedProgress, StageProgress } from './display/progress'
export { keepInView } from './display/reveal'
export { Sign } from './display/sign'
export { SkeletonBar, SkeletonBlock } from './display/skeleton'
export {
  BADGE_VARIANTS,
  type BadgeVariant,
  type SegmentState,
  SIGNS,
  type SignState,
  STAGE_STATUS_LABEL,
  type StageStanding,
  type StatusTone,
  segmentOf,
} from './display/status'
export { CounterTile, KpiTile, StatStrip, SummaryTile } from './display/tiles'
export { dragRegion, noDragRegion } from './drag-region'
export { type Crumb, Titlebar, Topbar } from './frame/bars'
export { Brand, PLOVIN_OUTLINE, PlovinMark } from './frame/brand'
export { NavItem, SubNav, SubNavItem } from './frame/nav'
export { Icon, type IconProps, type KitIcon } from './icon'
export * from './layers'
export { FileChip, OutputRow } from './stage/files'
export { GateCard, type GateCardProps, type HeaderItem, StageRunHeader } from './stage/run-header'
export { type TabItem, Tabs } from './stage/tabs'
export { LogLines } from './terminal/log-lines'
export { useFollowing, useStickToEnd } from './terminal/stick-to-end'
export {
  type LogLevel,
  LogLine,
  Terminal,
  TerminalCursor,
  TerminalLine,
  TerminalMessage,
  type TermTone,
} from './terminal/terminal'
