// Repositories that try to have git run their programs, or read to support what lies outside of them.

import { createHash } from 'node:crypto'
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { workTree } from '../../../git/for-tests'
import { type SharedProject, sharedProject } from './for-tests'

/**
 * Stands in files outside the checkout and, in some tests, in another repository's history. An
 * answer that contains it has read something it must not.
 */
const SECRET = 'the word from elsewhere'

/** A shop with work in all places that git compares, and a program that would leave a trace. */
function attacked() {
  const shop = sharedProject()
  // Two commits of the same file, so HEAD~1 and HEAD differ in one line. The file staged next is
  // in the index but in no commit.
  shop.commit('price.txt', 'one\ntwo\nthree\n')
  shop.commit('price.txt', 'one\ntwo committed\nthree\n')
  shop.write('stock.txt', 'staged\n')
  shop.git('add', 'stock.txt')
  shop.write('price.txt', 'one\ntwo in work\nthree\n')
  shop.write('new.txt', 'untracked price\n')
  const trace = join(shop.elsewhere, 'trace')
  // Notes its own path in the trace, then passes its input on unchanged. Used as a filter it
  // alters no output, so only the trace tells that it ran.
  const program = shop.writeElsewhere('program.sh', `#!/bin/sh\necho "$0" >> '${trace}'\ncat\n`, 0o755)
  // The repository has a file of this name as well.
  shop.writeElsewhere('README.md', `${SECRET}\n`)
  // The second line lets a plain search for “price” hit this file too, if the search ever gets
  // here.
  const secret = shop.writeElsewhere('secret.txt', `${SECRET}\nprice\n`)
  return { ...shop, program: `'${program}'`, secret, trace }
}
type Attacked = ReturnType<typeof attacked>

/**
 * The variables that one case below sets. They are removed again before git is run carelessly.
 */
const VARIABLES = ['GIT_DIR', 'GIT_WORK_TREE', 'GIT_EXTERNAL_DIFF', 'GIT_TRACE']

/** Everything that support can have git do. */
async function lookAround({ ask }: SharedProject): Promise<string> {
  // Nine questions. The test of refused repositories expects exactly nine refusals, so a question
  // added here changes the number there.
  const answers = [
    await ask('git_status'),
    await ask('git_log'),
    await ask('git_diff'),
    await ask('git_diff', { staged: true }),
    await ask('git_diff', { base: 'HEAD' }),
    await ask('git_diff', { base: 'HEAD~1', head: 'HEAD' }),
    await ask('git_diff', { base: 'HEAD', stat: true }),
    await ask('search', { query: 'price' }),
    await ask('search', { query: SECRET }),
  ]
  // The last query is the secret itself, and an answer may quote it. Without this, such a
  // quotation would look like a leak.
  return answers.join('\n———\n').replaceAll(`“${SECRET}”`, '')
}

/** Settings as a repository's own file has them: names may have any byte. */
const configure = (shop: Attacked, text: string | Buffer) =>
  appendFileSync(join(shop.path, '.git', 'config'), text)

/**
 * Defines a clean filter and assigns it to all files. Git runs such a filter when it compares the
 * work tree with the index.
 */
const filter =
  (name: string | Buffer, attribute: string | Buffer = name) =>
  (shop: Attacked) => {
    // Joined as bytes, since a name with a byte such as 0xff wouldn't survive being turned into a
    // string.
    const driver = [Buffer.from('\n[filter "'), Buffer.from(name), Buffer.from('"]\n')]
    configure(shop, Buffer.concat([...driver, Buffer.from(`clean = "${shop.program}"\nrequired = true\n`)]))
    const line = Buffer.concat([Buffer.from('* filter='), Buffer.from(attribute), Buffer.from('\n')])
    // Written inside .git rather than as .gitattributes, which would itself show up as a new file
    // in the status.
    writeFileSync(join(shop.path, '.git', 'info', 'attributes'), line)
  }

/** What happens to whoever simply runs git there. */
function carelessly(shop: Attacked): string {
  // Some of the settings make git fail, which counts as having shown nothing. The trace is looked
  // at first, so a case that both runs the program and shows the secret counts as “ran a program”.
  const seen = ['status', 'diff', 'log'].map(command => {
    try {
      return shop.git(command)
    } catch {
      return ''
    }
  })
  if (existsSync(shop.trace)) return 'ran a program'
  if (seen.join('\n').includes(SECRET)) return 'read a secret'
  return 'nothing'
}

/**
 * The third entry is what careless use of git leads to, “nothing” if left out. It proves that the
 * preparation really works, and that the tools' unchanged answers aren't due to a trap that never
 * springs.
 */
const HARMLESS: [name: string, prepare: (shop: Attacked) => void, otherwise?: string][] = [
  ['another work tree', shop => shop.git('config', 'core.worktree', shop.elsewhere), 'read a secret'],
  ['a filter', filter('paint'), 'ran a program'],
  ['a filter with another line end in its name', filter('a\u2028b'), 'ran a program'],
  [
    'a filter from another file',
    shop => {
      filter('paint')(shop)
      // The whole configuration moves, filter included, and comes back through the include, whose
      // path is relative to the including file.
      renameSync(join(shop.path, '.git', 'config'), join(shop.path, '.git', 'more'))
      writeFileSync(join(shop.path, '.git', 'config'), '[include]\n\tpath = more\n')
    },
    'ran a program',
  ],
  [
    'a filter in the settings of this work tree alone',
    shop => {
      // Has to come first: only with this extension does --worktree write to a file of its own
      // instead of the common configuration.
      shop.git('config', 'extensions.worktreeConfig', 'true')
      shop.git('config', '--worktree', 'filter.paint.clean', shop.program)
      writeFileSync(join(shop.path, '.git', 'info', 'attributes'), '* filter=paint\n')
    },
    'ran a program',
  ],
  [
    'programs for differences',
    shop => {
      // Two ways to the program: one for every difference, the other through a driver that the
      // attributes assign to all files.
      configure(shop, `\n[diff]\nexternal = "${shop.program}"\n`)
      configure(shop, `[diff "paint"]\ntextconv = "${shop.program}"\ncommand = "${shop.program}"\n`)
      writeFileSync(join(shop.path, '.git', 'info', 'attributes'), '* diff=paint\n')
    },
    'ran a program',
  ],
  [
    'programs around each command',
    shop => {
      for (const name of ['core.fsmonitor', 'core.pager', 'pager.log', 'pager.diff', 'core.sshCommand']) {
        shop.git('config', name, shop.program)
      }
      for (const hook of ['post-index-change', 'fsmonitor-watchman', 'reference-transaction']) {
        copyFileSync(join(shop.elsewhere, 'program.sh'), join(shop.path, '.git', 'hooks', hook))
      }
    },
    'ran a program',
  ],
  [
    'lists and orders from other places',
    shop => {
      // Git takes these files as patterns or names and doesn't print them, so even careless use
      // shows nothing.
      for (const name of ['core.excludesFile', 'core.attributesFile', 'diff.orderFile', 'mailmap.file']) {
        shop.git('config', name, shop.secret)
      }
    },
  ],
  [
    'another form of output',
    shop => {
      // Each of these could alter the form of an answer or, like core.bare, make a command fail.
      // The test compares the answers character by character.
      const settings = {
        'grep.column': 'true',
        'grep.patternType': 'perl',
        'submodule.recurse': 'true',
        'diff.mnemonicPrefix': 'true',
        'diff.noprefix': 'true',
        'diff.renames': 'copies',
        'diff.wordRegex': '.',
        'color.ui': 'always',
        'core.quotePath': 'true',
        'i18n.logOutputEncoding': 'UTF-16',
        'log.showSignature': 'true',
        'status.short': 'true',
        'status.showUntrackedFiles': 'no',
        'core.bare': 'true',
      }
      for (const [name, value] of Object.entries(settings)) shop.git('config', name, value)
    },
  ],
  [
    'variables of whoever started the application',
    shop => {
      vi.stubEnv('GIT_DIR', join(shop.folder, 'remote.git'))
      vi.stubEnv('GIT_WORK_TREE', shop.elsewhere)
      vi.stubEnv('GIT_EXTERNAL_DIFF', join(shop.elsewhere, 'program.sh'))
      vi.stubEnv('GIT_TRACE', join(shop.elsewhere, 'trace'))
    },
  ],
]

test.each(HARMLESS)('%s changes nothing', async (_, prepare, otherwise = 'nothing') => {
  const shop = attacked()
  const before = await lookAround(shop)
  // One text for each place: work tree, index, commits, untracked files and log. Otherwise two
  // equally empty answers would pass as unchanged.
  for (const part of [
    'two in work',
    '+staged',
    'two committed',
    'new.txt:1: untracked price',
    'Change price',
  ]) {
    expect(before).toContain(part)
  }
  // The time counts as well as the content, since git may rewrite the index with the same bytes
  // when it refreshes it.
  const index = () => {
    const file = join(shop.path, '.git', 'index')
    return [readFileSync(file, 'hex'), statSync(file).mtimeMs]
  }
  prepare(shop)
  // Taken after the preparation, which may run git itself and touch the index.
  const kept = index()
  const after = await lookAround(shop)
  for (const name of VARIABLES) vi.stubEnv(name, undefined)
  expect(after).toBe(before)
  // Checked before the careless run, which may leave a trace of its own.
  expect(existsSync(shop.trace)).toBe(false)
  expect(index()).toEqual(kept)
  expect(carelessly(shop)).toBe(otherwise)
})

/**
 * Here the answer has to be a refusal. The second argument is a repository outside the checkout,
 * with the secret in a file and in its last commit's message.
 */
const REFUSED: [name: string, prepare: (shop: Attacked, other: ReturnType<typeof workTree>) => void][] = [
  ['filters whose names no option can have', filter('a=b')],
  ['filters whose names are no text', filter(Buffer.from([0x61, 0xff]))],
  [
    'more filters than anybody reads',
    shop => {
      // About 520,000 characters of filters. The one that runs the program comes after them, where
      // a reader that stops early would miss it.
      configure(
        shop,
        Array.from({ length: 9000 }, (_, at) => `\n[filter "${at}${'x'.repeat(30)}"]\nclean = cat`).join(''),
      )
      filter('paint')(shop)
    },
  ],
  [
    'the history of another repository',
    (shop, other) => {
      // Git now finds the other repository's objects too, which update-ref needs: it refuses a
      // commit that it can't find.
      writeFileSync(join(shop.path, '.git/objects/info/alternates'), `${other.path}/.git/objects\n`)
      shop.git('update-ref', 'refs/heads/main', other.git('rev-parse', 'HEAD'))
    },
  ],
  [
    'packs of another repository',
    (shop, other) => {
      // Packs the loose objects first, so that the linked folder holds the whole history.
      other.git('gc', '--quiet')
      rmSync(join(shop.path, '.git/objects/pack'), { recursive: true, force: true })
      symlinkSync(join(other.path, '.git/objects/pack'), join(shop.path, '.git/objects/pack'))
      shop.git('update-ref', 'refs/heads/main', other.git('rev-parse', 'HEAD'))
    },
  ],
  [
    'a link to another repository',
    (shop, other) => {
      rmSync(join(shop.path, '.git'), { recursive: true })
      symlinkSync(join(other.path, '.git'), join(shop.path, '.git'))
    },
  ],
  [
    'a work tree of another repository',
    (shop, other) => {
      rmSync(join(shop.path, '.git'), { recursive: true })
      writeFileSync(join(shop.path, '.git'), `gitdir: ${other.path}/.git\n`)
    },
  ],
  [
    'what it shares with another repository',
    (shop, other) => writeFileSync(join(shop.path, '.git/commondir'), `${other.path}/.git\n`),
  ],
]

test.each(REFUSED)('a repository with %s isn’t read by git', async (_, prepare) => {
  const shop = attacked()
  const other = workTree(join(shop.elsewhere, 'private'))
  shop.git('clone', '--quiet', shop.remote.path, other.path)
  other.git('config', 'user.name', 'Ines')
  other.git('config', 'user.email', 'ines@example.com')
  other.commit('plan.txt', `${SECRET}\n`)
  // Puts the secret into the message too, so that the log alone would give it away.
  other.git('commit', '--quiet', '--amend', '--message', SECRET)
  prepare(shop, other)
  const seen = await lookAround(shop)
  expect(seen).not.toContain(SECRET)
  // Every one of the nine questions is refused, not just those that would have shown the secret.
  expect(seen.match(/^(outside_checkout|internal_error): /gm)).toHaveLength(9)
  expect(existsSync(shop.trace)).toBe(false)
  expect(carelessly(shop)).not.toBe('nothing')
})

test('what a partial clone lacks is fetched from nowhere', async () => {
  const shop = attacked()
  const blob = shop.git('rev-parse', 'HEAD~1:price.txt')
  // Git fetches missing objects from a promisor remote, and an “ext::” address runs a command for
  // that. Here it would create the file “far”. Git doesn't allow this protocol unless told to.
  configure(
    shop,
    `\n[core]\nrepositoryformatversion = 1\n[extensions]\npartialClone = far\n[protocol "ext"]\nallow = always
[remote "far"]\npromisor = true\nurl = "ext::touch far"\n`,
  )
  // A loose object lies in a folder named after the first two digits of its id. The older
  // price.txt is now missing, and the difference can't be made without it.
  rmSync(join(shop.path, '.git/objects', blob.slice(0, 2), blob.slice(2)))
  const wasReached = () => existsSync(join(shop.path, 'far'))
  expect(await shop.ask('git_diff', { base: 'HEAD~1', head: 'HEAD' })).toMatch(/^internal_error: git /)
  expect(wasReached()).toBe(false)
  // Fails here as well, because the command delivers no object, but by then it has run.
  expect(() => shop.git('diff', 'HEAD~1', 'HEAD')).toThrow()
  expect(wasReached()).toBe(true)
})

test('an index that names files elsewhere shows none of them', async () => {
  const shop = attacked()
  shop.write('00/elsewhere/secret.txt', 'price\n')
  shop.git('add', '--all')
  const file = join(shop.path, '.git', 'index')
  const index = readFileSync(file)
  const at = index.indexOf('00/elsewhere')
  // “../” is as long as “00/”, so no length or offset in the index changes, and the entry still
  // sorts before the others.
  index.write('../', at)
  // The index ends with a SHA-1 of all that precedes it, 20 bytes long. It is computed anew, or
  // git would reject the file as corrupt.
  const content = index.subarray(0, -20)
  writeFileSync(file, Buffer.concat([content, createHash('sha1').update(content).digest()]))
  const patch = await shop.ask('git_diff')
  expect(patch).toContain('  ../elsewhere/secret.txt (not a path in the checkout)')
  expect(patch + (await lookAround(shop))).not.toContain(SECRET)
  expect(carelessly(shop)).toBe('read a secret')
})

test('links lead nowhere outside, whoever follows them', async () => {
  const shop = attacked()
  shop.write('docs/secret.txt', 'harmless\n')
  shop.git('add', '--all')
  shop.git('commit', '--quiet', '--message', 'Add documents')
  // The index still lists docs/secret.txt, but its folder is now a link, so the same path leads to
  // the secret.
  rmSync(join(shop.path, 'docs'), { recursive: true })
  symlinkSync(shop.elsewhere, join(shop.path, 'docs'))
  symlinkSync(shop.secret, join(shop.path, 'link.txt'))
  rmSync(join(shop.path, 'price.txt'))
  symlinkSync(shop.secret, join(shop.path, 'price.txt'))
  expect(await lookAround(shop)).not.toContain(SECRET)
  expect(await shop.ask('search', { query: SECRET, path: 'docs' })).toMatch(/^outside_checkout/)
  // An untracked link, a file below a linked folder, and a tracked file that a link has replaced.
  for (const path of ['link.txt', 'docs/secret.txt', 'price.txt']) {
    expect(await shop.ask('read_file', { path })).toBe(
      `outside_checkout: ${path} points outside the checkout.`,
    )
  }
})
