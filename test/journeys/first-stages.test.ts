import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { buildTheProduct } from './build'
import { fromPremiseToBuildPlan } from './first-stages'

const docs = join(import.meta.dirname, '..', '..', 'docs')

test('a premise becomes a SPEC, a list of features, a build plan and a product, in the window and in the repository', () => {
  // The pictures of the README: `PICTURES=1 npm test -- --project journeys first-stages`.
  const picture = (page: Page, name: string) =>
    process.env.PICTURES && page.screenshot({ path: join(docs, `${name}.png`) })
  return fromPremiseToBuildPlan(
    programs => programs.add('claude'),
    picture,
    async (page, programs, repository) => {
      await buildTheProduct(page, programs, picture)
      const files = (await repository.git('ls-tree', '-r', '--name-only', 'main')).split('\n')
      expect(files).toEqual(
        expect.arrayContaining(['colours.css', 'notes/vask-1.md', 'notes/vask-2.md', 'server.js']),
      )
      expect(await repository.git('log', '--merges', '--format=%s', 'main')).toMatch(
        /^Merge phase 2 · Host \(#2\)\n[\s\S]*^Merge phase 1 · Book \(#1\)$/m,
      )
    },
  )
}, 400_000)
