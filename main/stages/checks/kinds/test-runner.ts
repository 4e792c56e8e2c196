// Which runner the tests of a package need, where no script of the product runs them.

import { join } from 'node:path'
import { which } from '../../../core/process'
import { readInside } from '../../../git'
import type { CheckContext } from '../definition'
import { localBin } from '../repository/commands'
import { isExample } from '../repository/detect'
import { listFiles, TRACKED_AND_NEW } from '../repository/sources'

const TEST_FILE = /(?:[.-](?:test|spec)|(?:^|\/)__tests__\/.+)\.[cm]?[jt]sx?$/
/** Those open the product's screens: another check runs them. */
const OPENS_SCREENS = /['"](?:@playwright\/test|playwright\/test|cypress|@wdio\/globals)['"]|\bcy\.visit\(/
const MOST_READ = 20

/** In the checkout. */
export async function unitTestFiles(context: CheckContext): Promise<string[]> {
  const listed = (await listFiles(context, ...TRACKED_AND_NEW)) ?? []
  const files = listed.filter(path => TEST_FILE.test(path) && !isExample(path))
  const texts = await Promise.all(files.slice(0, MOST_READ).map(path => textOf(context.repo.root, path)))
  return files.filter((_, at) => !OPENS_SCREENS.test(texts[at] ?? ''))
}

const textOf = (root: string, path: string) => readInside(root, path).catch(() => null)

interface Runner {
  name: string
  program: string
  args: string[]
}

/** The one that they import, or else the first that the package has. */
export async function runnerFor(
  { repo, env }: Pick<CheckContext, 'repo' | 'env'>,
  files: readonly string[],
): Promise<Runner | null> {
  const top = join(repo.root, repo.dir.replace(/[^/]+/g, '..'))
  const text = (await Promise.all(files.slice(0, MOST_READ).map(path => textOf(top, path)))).join('\n')
  const names = ['vitest', 'jest', 'mocha']
  const imported = /['"](vitest|@jest\/globals|mocha|node:test)['"]/
    .exec(text)?.[1]
    ?.replace('@jest/globals', 'jest')
  if (imported === 'node:test') {
    const node = await which('node', env)
    return node ? { name: 'node', program: node, args: ['--test'] } : null
  }
  for (const name of imported ? [imported] : names) {
    const program = await localBin(repo, name)
    if (program) return { name, program, args: name === 'vitest' ? ['run'] : [] }
  }
  return null
}
