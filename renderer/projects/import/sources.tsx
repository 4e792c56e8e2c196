/** Where a repository can be imported from. */
import { GitBranch, Link2 } from 'lucide-react'
import { siGitlab } from 'simple-icons'
import { toolIconComponent } from '../../integrations/catalog'
import { Drawing } from '../../integrations/catalog/marks'
import type { IconProps, KitIcon } from '../../ui/kit'

/**
 * The icon data holds no component but one path, so it is wrapped in a `Drawing`, which gets its
 * size as a number.
 */
export const GitLabMark: KitIcon = ({ size, className }: IconProps) => (
  <Drawing size={Number(size)} className={className}>
    <path d={siGitlab.path} />
  </Drawing>
)

export type Source = 'github' | 'gitlab' | 'bitbucket' | 'giturl'
export type Provider = Exclude<Source, 'giturl'>

/**
 * The type doesn't demand an entry for each `Source`: one added to the union has to be added here
 * too.
 */
export const SOURCES: { value: Source; label: string; icon: KitIcon }[] = [
  { value: 'github', label: 'GitHub', icon: toolIconComponent('github') },
  { value: 'gitlab', label: 'GitLab', icon: GitLabMark },
  { value: 'bitbucket', label: 'Bitbucket', icon: GitBranch },
  { value: 'giturl', label: 'Git URL', icon: Link2 },
]
