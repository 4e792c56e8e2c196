/** Every tool's mark at any size, in the color of the text around it. */
import { Castle, FileDiff, Palette, ShieldCheck, Sprout, UsersRound } from 'lucide-react'
import type { ComponentType } from 'react'
import {
  siAnthropic,
  siArgo,
  siAsana,
  siCheckmarx,
  siClickup,
  siCloudflare,
  siDiscord,
  siDocker,
  siEslint,
  siFigma,
  siGithub,
  siGithubactions,
  siGooglecloud,
  siGooglegemini,
  siJenkins,
  siJira,
  siKimi,
  siLinear,
  siNginxproxymanager,
  siNotion,
  siObsidian,
  siOllama,
  siOpencode,
  siSnyk,
  siSonar,
  siTypescript,
  siVercel,
  siZoho,
} from 'simple-icons'
import { isTool, type ToolId, toolName } from '../../../common/tools'
import { cx, type IconProps, type KitIcon, PLOVIN_OUTLINE } from '../../ui/kit'
import {
  ArtCraftMark,
  AwsMark,
  AzureDevOpsMark,
  DoopMark,
  Drawing,
  EmailMark,
  type MarkProps,
  SharePointMark,
  SlackMark,
  SshMark,
  TeamsMark,
} from './marks'
import { OPENAI, type Outline, PEN_DEV, PLAYWRIGHT, SEMGREP } from './outlines'
import styles from './tool-icon.module.css'

const PLOVIN: Outline = { path: PLOVIN_OUTLINE.join(''), viewBox: '0 0 20 20' }

/** A component that draws the whole mark. With `decorative`, the tool's name stands beside it already. */
type DrawnMark = ComponentType<MarkProps & { decorative: boolean }>

/** An outline or a drawing. A tool without a mark of its own has a `sign`: an icon for what it does. */
type Mark = Outline | { drawn: DrawnMark } | { sign: KitIcon }

const MARKS: Record<ToolId, Mark> = {
  chatgpt: OPENAI,
  plovin_platform: PLOVIN,
  vask: PLOVIN,
  claude_code: siAnthropic,
  opencode: siOpencode,
  pen_dev: PEN_DEV,
  github: siGithub,
  stitch: { sign: Palette },
  sonarqube: siSonar,
  semgrep: SEMGREP,
  lint_typecheck: { drawn: LintMark },
  docker: siDocker,
  playwright: PLAYWRIGHT,
  cloudflare: siCloudflare,
  nginx_proxy_manager: siNginxproxymanager,
  figma: siFigma,
  figcraft: { drawn: ArtCraftMark },
  doop: { drawn: DoopMark },
  kimi_code: siKimi,
  gemini: siGooglegemini,
  ollama: siOllama,
  obsidian: siObsidian,
  openspec: { sign: FileDiff },
  spec_kit: { sign: Sprout },
  bmad: { sign: UsersRound },
  notion: siNotion,
  sharepoint: { drawn: SharePointMark },
  snyk: siSnyk,
  veracode: { sign: ShieldCheck },
  fortify: { sign: Castle },
  checkmarx: siCheckmarx,
  jenkins: siJenkins,
  github_actions: siGithubactions,
  azure_devops: { drawn: AzureDevOpsMark },
  jira: siJira,
  asana: siAsana,
  zoho_sprints: siZoho,
  linear: siLinear,
  clickup: siClickup,
  ssh: { drawn: SshMark },
  argocd: siArgo,
  vercel: siVercel,
  google_cloud: siGooglecloud,
  aws: { drawn: AwsMark },
  slack: { drawn: SlackMark },
  discord: siDiscord,
  teams: { drawn: TeamsMark },
  email: { drawn: EmailMark },
}

const markOf = (toolId: string): Mark => (isTool(toolId) ? MARKS[toolId] : { drawn: UnknownMark })

interface ToolBrandIconProps extends MarkProps {
  toolId: string
  decorative?: boolean
}

/** The tool's mark, with a name for screen readers unless it is `decorative`. */
export function ToolBrandIcon({ toolId, size = 16, className, decorative = false }: ToolBrandIconProps) {
  const look = { size, className: cx(styles.mark, className), decorative }
  const mark = markOf(toolId)
  if ('path' in mark) return <BrandMark name={mark.name ?? toolName(toolId)} mark={mark} {...look} />
  const Drawn = 'drawn' in mark ? mark.drawn : UnknownMark
  return <Drawn {...look} />
}

function UnknownMark({ size, className }: MarkProps) {
  return (
    <Drawing size={size} className={cx(className, styles.unknown)}>
      <circle cx="12" cy="12" r="12" />
    </Drawing>
  )
}

interface BrandMarkProps extends MarkProps {
  name: string
  mark: Outline
  decorative: boolean
}

function BrandMark({ name, mark, decorative, ...look }: BrandMarkProps) {
  return (
    <Drawing name={decorative ? undefined : name} viewBox={mark.viewBox} stroked={mark.stroked} {...look}>
      <path d={mark.path} />
    </Drawing>
  )
}

function LintMark({ size = 16, className, decorative }: MarkProps & { decorative: boolean }) {
  const look = { size: Math.round(size * 0.92), decorative }
  return (
    <span className={cx(styles.pair, className)} style={{ gap: Math.max(1, Math.round(size * 0.12)) }}>
      <BrandMark name="ESLint" mark={siEslint} {...look} />
      <BrandMark name="TypeScript" mark={siTypescript} {...look} />
    </span>
  )
}

/** The mark for use beside the tool's name: screen readers pass over it. */
export function ToolIcon({ toolId, size = 16, className }: MarkProps & { toolId: string }) {
  const mark = markOf(toolId)
  if ('sign' in mark) {
    return <mark.sign size={size} strokeWidth={2} className={cx(styles.mark, className)} aria-hidden />
  }
  return (
    <span aria-hidden="true" data-brand={toolId} className={cx(styles.brand, className)}>
      <ToolBrandIcon toolId={toolId} size={size} decorative />
    </span>
  )
}

const brandAsIcon = new Map<string, KitIcon>()

/**
 * The tool's mark as a component, for kit components that take an icon. Every call for a tool answers the same
 * component: with a new one each time, React would replace the drawn icon at every redraw.
 */
export function toolIconComponent(toolId: string): KitIcon {
  const mark = markOf(toolId)
  const existingIcon = 'sign' in mark ? mark.sign : brandAsIcon.get(toolId)
  if (existingIcon) return existingIcon

  const icon = ({ size, className }: IconProps) => (
    <ToolIcon toolId={toolId} size={typeof size === 'number' ? size : 20} className={className} />
  )
  brandAsIcon.set(toolId, icon)
  return icon
}
