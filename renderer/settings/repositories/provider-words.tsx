/** The texts about each repository provider, for the settings and for the onboarding. */
import { Cloud, GitBranch } from 'lucide-react'
import type { ReactNode } from 'react'
import type { GitHubStatus } from '../../../common/connections'
import type { GitSshStatus } from '../../../main/git/repositories/records'
import { GitLabMark } from '../../projects/import/sources'
import { counted, OS, relativeTime } from '../../ui/format'
import { Badge } from '../../ui/kit'
import type { RowProps } from './row'

/**
 * Takes its fields from the props of the row, so the settings can spread the words straight into
 * it.
 */
interface ProviderWords extends Pick<RowProps, 'pill' | 'line' | 'meta' | 'metaTone'> {
  /** Says everything in one line, for the onboarding. */
  short: ReactNode
}

/** The providers that can't be connected yet. */
export const FUTURE_PROVIDERS = [
  {
    name: 'GitLab',
    icon: GitLabMark,
    line: 'gitlab.com or self-hosted',
    short: 'gitlab.com or self-managed',
    meta: 'Personal or group access tokens',
  },
  {
    name: 'Bitbucket',
    icon: GitBranch,
    line: 'Workspace or Cloud accounts',
    short: 'Cloud workspaces',
    meta: 'App passwords or OAuth',
  },
  {
    name: 'Azure DevOps',
    icon: Cloud,
    line: 'Repos and pull requests only',
    meta: 'Personal access tokens',
  },
]

/**
 * Leaves out what is false, null or empty, so that no separator stands alone: false, "orgs: acme"
 * and "connected just now" give "orgs: acme · connected just now".
 */
const inOneLine = (...parts: (string | false | null)[]) => parts.filter(Boolean).join(' · ')

/** `untilQuit` says why the user is only signed in until the application quits. Null: they stay signed in. */
export function githubWords(status: GitHubStatus, untilQuit: string | null): ProviderWords {
  const { valid, connected, login, name, repoCount, orgs, connectedAt, error } = status

  // Has to come before the check of `connected`, which would report a working sign-in as one that
  // can't be used.
  if (valid) {
    // An error wins over the note about quitting. Either one replaces the details and turns the
    // line into a warning, but only an error changes the pill: who is signed in until quitting
    // still counts as connected.
    const problem = error ?? untilQuit
    const fullLogin = name ? `${login} (${name})` : login
    // Null means that the number isn't known, and the part is left out. Zero is a known number and
    // is shown.
    const repositories = repoCount !== null && counted(repoCount, 'repository', 'repositories')
    const organizations = orgs.length > 0 ? `orgs: ${orgs.join(', ')}` : 'no organizations visible'
    return {
      pill: error ? 'attention' : <Badge variant="connected" />,
      line: `Signed in as @${fullLogin} · OAuth App`,
      meta:
        problem ??
        inOneLine(repositories, organizations, connectedAt && `connected ${relativeTime(connectedAt)}`),
      ...(problem && { metaTone: 'warning' }),
      short: problem ?? inOneLine(`@${login}`, counted(orgs.length, 'organization'), repositories),
    }
  }

  // A sign-in is stored but not valid. Unlike a missing one it calls for attention, and the row
  // offers to connect again.
  if (connected) {
    // An error from the status speaks for itself. Only this general text gets "Connect again."
    // added in the short form.
    const problem = error ?? 'The stored sign-in can’t be used.'
    return {
      pill: 'attention',
      line: problem,
      meta: 'Connect again to restore cloning, repository creation and pull requests',
      metaTone: 'warning',
      short: error ?? `${problem} Connect again.`,
    }
  }

  const use = 'Repositories, organizations and pull requests'
  return { pill: <Badge variant="not_connected" />, line: 'Not connected', meta: use, short: use }
}

export function sshWords({
  configured,
  user,
  host,
  port,
  fingerprint,
  lastTest,
}: GitSshStatus): ProviderWords {
  // Without a server the other fields have nothing to tell, so they aren't read.
  if (!configured) {
    return {
      pill: <Badge variant="not_connected" />,
      line: 'Any git server reachable over SSH',
      meta: `Uses a deploy key generated on ${OS.thisDevice} · No pull request support`,
      short: 'Any Git remote, using an SSH key from this device',
    }
  }

  const address = port ? `${user}@${host}:${port}` : `${user}@${host}`
  const line = <code>{address}</code>
  // Set up, but never tested. Nothing is wrong yet, so there is no warning, only the next step for
  // the user.
  if (!lastTest) {
    return {
      pill: 'unverified',
      line,
      meta: `Deploy key ${fingerprint ?? ''} · add it to the server, then test the connection`,
      short: line,
    }
  }

  const { ok, at: testedAt, message } = lastTest
  // Reads like "Failed just now · Permission denied (publickey)." The message of the test is shown
  // as it came, for a success as well.
  const meta = `${ok ? 'Authenticated' : 'Failed'} ${relativeTime(testedAt)} · ${message}`
  if (ok) return { pill: <Badge variant="connected" />, line, meta, short: line }
  // Only a failed test gets the warning tone, and its message in the short form too, since that
  // form has no second line for it.
  return {
    pill: 'attention',
    line,
    meta,
    metaTone: 'warning',
    short: (
      <>
        {line} · {message}
      </>
    ),
  }
}
