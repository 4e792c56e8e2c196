/** The pages of the settings, in the order of their column. */
import { Bell, Building2, Cable, Cpu, GitBranch, KeyRound, LifeBuoy } from 'lucide-react'
import type { KitIcon } from '../ui/kit'

/**
 * `to` is the last part of a page's address, as `secrets` in /settings/secrets, so it has to agree
 * with the page's route. The label can change without that.
 */
export const SECTIONS: { to: string; label: string; icon: KitIcon }[] = [
  { to: 'workspace', label: 'Workspace', icon: Building2 },
  { to: 'repositories', label: 'Repository providers', icon: GitBranch },
  { to: 'secrets', label: 'Secrets vault', icon: KeyRound },
  { to: 'notifications', label: 'Notifications', icon: Bell },
  { to: 'mcp-server', label: 'MCP server', icon: Cable },
  { to: 'models', label: 'AI models', icon: Cpu },
  { to: 'support', label: 'Support', icon: LifeBuoy },
]
