import { path } from '../../session'

/** Turns "owner/name" into the beginning of a path in GitHub's REST interface (`repo`), and names its owner. */
export function repoPath(repository: string): { repo: string; owner: string } {
  const [owner = '', name = ''] = repository.split('/')
  return { repo: path`/repos/${owner}/${name}`, owner }
}
