/** The menu in the top bar that connects another repository provider. */
import { Plus, SquareTerminal } from 'lucide-react'
import type { ReposStatus } from '../../../main/git/repositories/records'
import { MenuButton, MenuItem } from '../../ui/kit'
import { GitHubIcon } from './github-row'
import { FUTURE_PROVIDERS } from './provider-words'
import type { Repos } from './use-repos'

interface AddProviderProps {
  /**
   * Null while the status isn't known. Both flags below are then false, and `!status` keeps the
   * two items disabled instead.
   */
  status: ReposStatus | null
  repos: Repos
  onSsh: () => void
}

export function AddProvider({ status, repos, onSsh }: AddProviderProps) {
  // Asks for `valid`, not `connected`: with a stored sign-in that no longer works, the item stays
  // enabled and can connect again.
  const hasGithub = Boolean(status?.github.valid)
  // One server is all there is room for, so the item is disabled once it is set up. Unlike GitHub
  // it doesn't wait for `repos.busy`, because a click only calls `onSsh`.
  const hasSshServer = Boolean(status?.ssh.configured)
  return (
    <MenuButton variant="primary" icon={Plus} label="Add provider" align="right">
      <MenuItem
        icon={GitHubIcon}
        label="GitHub"
        aside={hasGithub && 'Connected'}
        disabled={!status || hasGithub || repos.busy !== null}
        onClick={repos.connectGithub}
      />
      <MenuItem
        icon={SquareTerminal}
        label="Custom (SSH)"
        aside={hasSshServer && 'Set up'}
        disabled={!status || hasSshServer}
        onClick={onSsh}
      />
      {FUTURE_PROVIDERS.map(({ name, icon }) => (
        <MenuItem key={name} icon={icon} label={name} aside="Coming soon" disabled />
      ))}
    </MenuButton>
  )
}
