// Finds a product's unit tests and the runner that they are written for, where no script of the product runs them.

import { join } from 'node:path'
import { which } from '../../../core/process'
import { readInside } from '../../../git'
import type { CheckContext } from '../definition'
import { localBin } from '../repository/commands'
import { isExample } from '../repository/detect'
import { listFiles, TRACKED_AND_NEW } from '../repository/sources'

const TEST_FILE = /(?:[.-](?:test|spec)|(?:^|\/)__tests__\/.+)\.[cm]?[jt]sx?$/
/** Tests that import these open the product's screens. The check "Playwright" runs such tests. */
const SCREEN_TEST = /['"](?:@playwright\/test|playwright\/test|cypress|@wdio\/globals)['"]|\bcy\.visit\(/
/** How many test files are read to find out what they import. */
const MOST_READ = 20

/** The product's unit tests, as paths in the checkout. */
export async function unitTestFiles(context: CheckContext): Promise<string[]> {
  const listed = (await listFiles(context, ...TRACKED_AND_NEW)) ?? []
  const files = listed.filter(path => TEST_FILE.test(path) && !isExample(path))
  const texts = await Promise.all(files.slice(0, MOST_READ).map(path => textOf(context.repo.root, path)))
  return files.filter((_, index) => !SCREEN_TEST.test(texts[index] ?? ''))
}

const textOf = (root: string, path: string) => readInside(root, path).catch(() => null)

interface Runner {
  name: string
  program: string
  args: string[]
}

/**
 * The runner that the tests import, or else the first one that the package has installed. `files` are paths in the checkout. Null: none is
 * installed.
 */
export async function runnerFor(
  { repo, env }: Pick<CheckContext, 'repo' | 'env'>,
  files: readonly string[],
): Promise<Runner | null> {
  // `repo` may be a single package, as "apps/web", and the checkout is then as many folders above it.
  const checkoutRoot = join(repo.root, repo.dir.replace(/[^/]+/g, '..'))
  const texts = await Promise.all(files.slice(0, MOST_READ).map(path => textOf(checkoutRoot, path)))
  const [, module] = /['"](vitest|@jest\/globals|mocha|node:test)['"]/.exec(texts.join('\n')) ?? []
  if (module === 'node:test') {
    const node = await which('node', env)
    return node ? { name: 'node', program: node, args: ['--test'] } : null
  }
  const imported = module === '@jest/globals' ? 'jest' : module
  for (const name of imported ? [imported] : ['vitest', 'jest', 'mocha']) {
    const program = await localBin(repo, name)
    if (program) return { name, program, args: name === 'vitest' ? ['run'] : [] }
  }
  return null
}
