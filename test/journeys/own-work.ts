// Somebody who keeps unfinished work in the product's folder while they go the whole road, and ticks none of it as the product's.

import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { DeployHost } from '../deploy-host'
import type { GitHubDouble } from '../doubles/github'
import type { ProgramDoubles } from '../doubles/programs'
import { hasLibrary, keepUsersFiles, PRIVATE, publishLibrary } from '../users-files'

interface Road {
  github: GitHubDouble
  programs: ProgramDoubles
  host: DeployHost
}

export async function keepOwnWork({ github, programs, host }: Road) {
  const checkout = join(programs.env.HOME!, 'Plovin', 'guest-book')
  const library = await github.addRepository('acme/library')
  let isPublished = false
  let own: ReturnType<typeof keepUsersFiles> | null = null
  let before: unknown

  return {
    /** To be called before each click, with the button's text. The work is there from the second stage on, at the latest the fourth. */
    async beforeClick(page: Page, button: string): Promise<void> {
      if (button === 'Approve brainstorm' && !isPublished) {
        publishLibrary(github.repository('acme/guest-book').path, library.path, '../library')
        isPublished = true
      }
      if (!own && hasLibrary(checkout)) {
        own = keepUsersFiles(checkout, library.path)
        before = own.look()
      }
      const ticks = page
        .getByRole('list', { name: 'Files that you have changed' })
        .getByRole('checkbox', { checked: true })
      while (await ticks.count()) await ticks.first().click()
    },

    /** Fails when any of the work isn't as they left it, or is anywhere else. */
    expectUntouched(): void {
      expect(own?.look()).toEqual(before)
      const repositories = [checkout, github.repository('acme/guest-book').path]
      expect(repositories.map(path => own?.leakedIn(path))).toEqual([[], []])

      const { docker } = host.engine
      for (const image of new Set(docker('images', '--quiet').split('\n'))) {
        const search = `grep -rl '${PRIVATE}' /app || true`
        expect(docker('run', '--rm', '--entrypoint', 'sh', image, '-c', search)).toBe('')
      }
    },
  }
}
