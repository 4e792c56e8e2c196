import { path } from '../../session'

/** "owner/name" as the beginning of a path of GitHub's REST interface, and whose repository it is. */
export function repoPath(repository: string): { repo: string; owner: string } {
  const [owner = '', name = ''] = repository.split('/')
  return { repo: path`/repos/${owner}/${name}`, owner }
}
