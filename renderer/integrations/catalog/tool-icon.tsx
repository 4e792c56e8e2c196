/** Every tool's mark at any size, in the color of the text around it. */
import {
  Castle,
  FileDiff,
  Mail,
  Palette,
  ShieldCheck,
  Sprout,
  SquareTerminal,
  UsersRound,
} from 'lucide-react'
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
import { cx, type IconProps, type KitIcon, PLOVIN_OUTLINE } from '../../ui/kit'
import {
  ArtCraftMark,
  AwsMark,
  AzureDevOpsMark,
  DoopMark,
  Drawing,
  type MarkProps,
  SharePointMark,
  SlackMark,
  TeamsMark,
} from './marks'
import { OPENAI, type Outline, PEN_DEV, PLAYWRIGHT, SEMGREP } from './outlines'
import styles from './tool-icon.module.css'

const PLOVIN: Outline = { path: PLOVIN_OUTLINE.join(''), viewBox: '0 0 20 20' }

const BRANDS: Partial<Record<string, [name: string, mark: Outline]>> = {
  chatgpt: ['OpenAI', OPENAI],
  plovin_platform: ['Plovin Platform', PLOVIN],
  vask: ['VASK', PLOVIN],
  claude_code: ['Claude Code', siAnthropic],
  opencode: ['OpenCode', siOpencode],
  pen_dev: ['Pen.dev', PEN_DEV],
  github: ['GitHub', siGithub],
  sonarqube: ['SonarQube', siSonar],
  semgrep: ['Semgrep', SEMGREP],
  docker: ['Docker', siDocker],
  playwright: ['Playwright', PLAYWRIGHT],
  cloudflare: ['Cloudflare', siCloudflare],
  nginx_proxy_manager: ['Nginx Proxy Manager', siNginxproxymanager],
  figma: ['Figma', siFigma],
  kimi_code: ['Kimi Code', siKimi],
  gemini: ['Gemini', siGooglegemini],
  ollama: ['Ollama', siOllama],
  obsidian: ['Obsidian', siObsidian],
  notion: ['Notion', siNotion],
  snyk: ['Snyk', siSnyk],
  checkmarx: ['Checkmarx', siCheckmarx],
  jenkins: ['Jenkins', siJenkins],
  github_actions: ['GitHub Actions', siGithubactions],
  jira: ['Jira Cloud', siJira],
  asana: ['Asana', siAsana],
  zoho_sprints: ['Zoho Sprints', siZoho],
  linear: ['Linear', siLinear],
  clickup: ['ClickUp', siClickup],
  argocd: ['Argo CD', siArgo],
  vercel: ['Vercel', siVercel],
  google_cloud: ['Google Cloud', siGooglecloud],
  discord: ['Discord', siDiscord],
}

/** These keep their name even as decoration. */
const NAMED_MARKS: Partial<Record<string, ComponentType<MarkProps>>> = {
  figcraft: ArtCraftMark,
  doop: DoopMark,
  sharepoint: SharePointMark,
  azure_devops: AzureDevOpsMark,
  aws: AwsMark,
  slack: SlackMark,
  teams: TeamsMark,
  ssh: props => <SquareTerminal role="img" aria-label="SSH" strokeWidth={2} {...props} />,
  email: props => <Mail role="img" aria-label="Email" strokeWidth={2} {...props} />,
}

/** Tools without a mark of their own, told by what they do. */
const NO_MARK_ICON: Partial<Record<string, KitIcon>> = {
  stitch: Palette,
  openspec: FileDiff,
  spec_kit: Sprout,
  bmad: UsersRound,
  veracode: ShieldCheck,
  fortify: Castle,
}

export interface ToolBrandIconProps extends MarkProps {
  toolId: string
  decorative?: boolean
}

export function ToolBrandIcon({ toolId, size = 16, className, decorative = false }: ToolBrandIconProps) {
  const look = { size, className: cx(styles.mark, className) }
  if (toolId === 'lint_typecheck') return <LintMark {...look} decorative={decorative} />
  const Named = NAMED_MARKS[toolId]
  if (Named) return <Named {...look} />
  const brand = BRANDS[toolId]
  if (brand) return <BrandMark name={brand[0]} mark={brand[1]} decorative={decorative} {...look} />
  return (
    <Drawing {...look} className={cx(look.className, styles.unknown)}>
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
    <Drawing name={decorative ? undefined : name} viewBox={mark.viewBox} outline={mark.pen} {...look}>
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

/** The mark beside the tool's name, which says what it is. */
export function ToolIcon({ toolId, size = 16, className }: MarkProps & { toolId: string }) {
  const Generic = NO_MARK_ICON[toolId]
  if (Generic)
    return <Generic size={size} strokeWidth={2} className={cx(styles.mark, className)} aria-hidden />
  return (
    <span aria-hidden="true" data-brand={toolId} className={cx(styles.brand, className)}>
      <ToolBrandIcon toolId={toolId} size={size} decorative />
    </span>
  )
}

const brandAsIcon = new Map<string, KitIcon>()

/** For kit components that take an icon: the same component at every call, so that no redraw replaces it. */
export function toolIconComponent(toolId: string): KitIcon {
  const known = NO_MARK_ICON[toolId] ?? brandAsIcon.get(toolId)
  if (known) return known
  const icon = ({ size, className }: IconProps) => (
    <ToolIcon toolId={toolId} size={typeof size === 'number' ? size : 20} className={className} />
  )
  brandAsIcon.set(toolId, icon)
  return icon
}
