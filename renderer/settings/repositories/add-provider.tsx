/** Connects another provider from the top bar. */
import { Plus, SquareTerminal } from 'lucide-react'
import type { ReposStatus } from '../../../main/git/repositories/records'
import { MenuButton, MenuItem } from '../../ui/kit'
import { GitHubIcon } from './github-row'
import { SOON } from './provider-words'
import type { Repos } from './use-repos'

interface AddProviderProps {
  status: ReposStatus | null
  repos: Repos
  onSsh: () => void
}

export function AddProvider({ status, repos, onSsh }: AddProviderProps) {
  const github = Boolean(status?.github.valid)
  const ssh = Boolean(status?.ssh.configured)
  return (
    <MenuButton variant="primary" icon={Plus} label="Add provider" align="right">
      <MenuItem
        icon={GitHubIcon}
        label="GitHub"
        aside={github && 'Connected'}
        disabled={!status || github || repos.busy !== null}
        onClick={repos.connectGithub}
      />
      <MenuItem
        icon={SquareTerminal}
        label="Custom (SSH)"
        aside={ssh && 'Set up'}
        disabled={!status || ssh}
        onClick={onSsh}
      />
      {SOON.map(({ name, icon }) => (
        <MenuItem key={name} icon={icon} label={name} aside="Coming soon" disabled />
      ))}
    </MenuButton>
  )
}
