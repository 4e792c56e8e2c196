// Stages, their user and their agents in one folder.

import { execFileSync } from 'node:child_process'
import { chmodSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { strangeService } from '../../session/for-tests'
import { MARKS_AGENT } from '../commands/whose-commits'
import { type GitProject, gitProject, replaceGit, startAnew } from '../for-tests'
import { startBaseMerge } from '../phase-branches/base-merge'
import { commitPhase } from '../phase-branches/commit'
import { mergePhaseLocally } from '../phase-branches/merge'
import { ownWork } from '../phase-branches/own-work'
import type { PhaseTarget } from '../phase-branches/records'
import { commitFiles, commitStage } from '../stage-branches/commit'
import { mergeStage } from '../stage-branches/merge'
import { noteOf } from '../stage-branches/notes'
import { readStageFile } from '../stage-branches/read-file'
import { hold } from './hold'
import { type Suspect, suspectFinder } from './unnamed-files'
import { usersFiles } from './users-files'
import { writeInside } from './write-inside'

const SPEC = '.vask/specs/SPEC.md'
const wording = { subject: 'docs: the spec' }
const writeSpec = (shop: GitProject, content: string) =>
  commitFiles(shop.stage(1), wording, [{ path: SPEC, content }])

test('an edit and an approval of one stage go on while another stage’s agent has the folder', async () => {
  const shop = gitProject()
  shop.commit('large.txt', 'large\n')
  shop.git('push', '--quiet')
  await writeSpec(shop, 'v1\n')
  await hold(shop.stage(7), {}, async tree => {
    expect([tree.path, tree.branch, shop.branch()]).toEqual([
      shop.path,
      'plovin/stage-07-testing',
      tree.branch,
    ])
    shop.write('README.md', 'half written')
    shop.write('new.ts', 'half written')

    await writeSpec(shop, 'v2\n')
    expect(await readStageFile(shop.stage(1), SPEC)).toBe('v2\n')
    shop.approve(1)
    await mergeStage(shop.stage(1))

    expect(noteOf('p1', 1)).toEqual({ busy: null, error: null })
    expect(shop.remote.at('main', SPEC)).toBe('v2')
    expect(shop.remote.git('ls-tree', '-r', '--name-only', 'main').split('\n')).toEqual([
      SPEC,
      'README.md',
      'large.txt',
    ])
    expect([shop.branch(), shop.status()]).toEqual([tree.branch, ' M README.md\n?? new.ts'])
  })
  expect([shop.git('stash', 'list'), shop.git('worktree', 'list').split('\n').length]).toEqual(['', 1])
})

test('who wants the folder waits for it in line, reads for whom, and can stop', async () => {
  const shop = gitProject()
  const log: string[] = []
  const turn = (stage: number, signal?: AbortSignal) =>
    hold(shop.stage(stage), { signal, report: line => log.push(`${stage}: ${line}`) }, async tree => {
      log.push(`${stage} has ${shop.branch()}`)
      await wait(50)
      expect(shop.branch()).toBe(tree.branch)
    })
  const stop = new AbortController()
  const turns = [turn(6), turn(7, stop.signal), turn(8)]
  await wait(10)
  stop.abort(new Error('Stopped.'))

  expect(await Promise.allSettled(turns)).toMatchObject([
    { status: 'fulfilled' },
    { reason: { message: 'Stopped.' } },
    { status: 'fulfilled' },
  ])
  expect(log.filter(line => !line.includes('git '))).toEqual([
    '7: Stage 06 is working in this checkout.',
    '8: Stage 06 is working in this checkout.',
    '6 has plovin/stage-06-implementation',
    '8 has plovin/stage-08-deploy-test',
  ])
})

test('what came to nothing goes into the stash, and the rest of the folder stays as it is', async () => {
  const shop = gitProject()
  await hold(shop.stage(7), {}, async tree => {
    shop.write('README.md', 'Half\n')
    shop.write('new folder/b é.ts', 'half')
    shop.write('mine.ts', 'the user’s')
    expect(await tree.stash('a fix', ['README.md', 'new folder/b é.ts', 'gone.ts'])).toBe('plovin: a fix')
    expect([shop.read('README.md'), shop.status()]).toEqual(['A shop\n', '?? mine.ts'])
    expect(shop.at('stash@{0}', 'new folder/b é.ts')).toBe('half')
    expect(await tree.stash('a fix', ['README.md'])).toBeNull()
  })
})

test('what an agent changes where it has no business goes into the stash, and the user’s files are as they were', async () => {
  const shop = gitProject()
  shop.write('README.md', 'Mine\n')
  shop.write('notes.txt', 'mine\n')
  await hold(shop.stage(1), {}, async tree => {
    const turn = (work: () => void) => tree.guard('outside the premise', async () => work(), ['.vask/specs'])
    const before = ' M README.md\n?? .vask/\n?? notes.txt'
    expect(await turn(() => shop.write(SPEC, 'a spec\n'))).toEqual({ result: undefined, stashed: null })
    const { stashed } = await turn(() => {
      shop.write('README.md', 'Rewritten\n')
      shop.write('app/index.ts', 'too early\n')
      rmSync(join(shop.path, 'notes.txt'))
    })
    expect([stashed, shop.status()]).toEqual(['plovin: outside the premise', before])
    expect([shop.read('README.md'), shop.read('notes.txt')]).toEqual(['Mine\n', 'mine\n'])
    expect(shop.git('diff', '--name-only', 'HEAD', 'stash@{0}').split('\n')).toEqual([
      'README.md',
      'app/index.ts',
    ])

    // Commits of its own count as the turn’s, but for what doesn’t belong there.
    await turn(() => shop.git('commit', '--quiet', '--message', 'Done', '--allow-empty'))
    expect(shop.subjects('HEAD')[0]).toBe('Done')
    await turn(() => {
      shop.write('app/index.ts', 'too early\n')
      shop.git('add', 'app', '.vask')
      shop.git('commit', '--quiet', '--message', 'Too much')
    })
    expect([shop.subjects('HEAD')[0], shop.subjects('--branches=plovin-kept-*')[0]]).toEqual([
      'Done',
      'Too much',
    ])
    expect(shop.status()).toBe('A  .vask/specs/SPEC.md\n M README.md\n?? notes.txt')

    const lastCommit = shop.git('rev-parse', 'HEAD')
    await expect(turn(() => shop.git('reset', '--quiet', '--soft', 'HEAD~1'))).rejects.toThrow(
      `The work has rewritten plovin/stage-01-premise. What stood there before is commit ${lastCommit.slice(0, 10)}.`,
    )
    await expect(turn(() => shop.git('switch', '--quiet', '--create', 'idea'))).rejects.toThrow(
      '~/Plovin/shop was switched to idea while the work on plovin/stage-01-premise went on.',
    )
  })
})

test('what the user saves while an agent writes a document stays in their folder', async () => {
  const shop = gitProject()
  const suspects: Record<string, Suspect> = {
    'README.md': 'user',
    'page.ts': 'unnamed',
    'salaries.txt': 'unsure',
  }
  const save = async () => {
    for (const path of [SPEC, 'app.ts', ...Object.keys(suspects)]) shop.write(path, 'half\n')
  }
  await hold(shop.stage(1), {}, async tree => {
    const { stashed } = await tree.guard(
      'beside',
      save,
      ['.vask/specs'],
      () => path => suspects[path] ?? 'agent',
    )
    expect([stashed, shop.git('stash', 'show', '--include-untracked', '--name-only')]).toEqual([
      'plovin: beside',
      'app.ts',
    ])
    expect(await tree.uncommitted()).toMatchObject({ own: [SPEC], users: Object.keys(suspects) })
  })
})

test('what the user saves stays theirs also when they go to another branch meanwhile', async () => {
  const shop = gitProject()
  const turn = hold(shop.stage(6), {}, tree =>
    tree.guard(
      'build',
      async () => {
        shop.write('app.ts', 'app\n')
        shop.git('switch', '--quiet', '--create', 'mine')
        shop.write('salaries.txt', 'private\n')
      },
      undefined,
      () => path => (path === 'app.ts' ? 'agent' : 'user'),
    ),
  )
  await expect(turn).rejects.toThrow('was switched to mine')
  await hold(shop.stage(6), {}, async tree => {
    expect(await tree.uncommitted()).toMatchObject({ own: ['app.ts'], users: ['salaries.txt'] })
  })
})

test('an agent’s work that the user has stashed along with theirs is missed, and the agent’s again once it is back', async () => {
  const shop = gitProject()
  const turn = (work: () => void) =>
    hold(shop.stage(6), {}, tree =>
      tree.guard(
        'build',
        async () => work(),
        undefined,
        () => path => (path === 'mine.txt' ? 'user' : 'agent'),
      ),
    )
  await turn(() => {
    shop.write('mine.txt', 'mine\n')
    shop.git('stash', '--include-untracked')
  })
  const halfOfIt = turn(() => {
    shop.write('README.md', 'A shop with a cart\n')
    shop.write('cart.ts', 'half\n')
    shop.write('mine.txt', 'mine\n')
    shop.git('stash', '--include-untracked')
    shop.write('list.ts', 'whole\n')
  })
  await expect(halfOfIt).rejects.toThrow(
    'Somebody has run “git stash” in ~/Plovin/shop, which took README.md, cart.ts away from the agent.',
  )
  shop.git('stash', 'pop')
  await hold(shop.stage(6), {}, async tree => {
    const own = ['README.md', 'cart.ts', 'list.ts']
    expect(await tree.uncommitted()).toMatchObject({ own, users: ['mine.txt'] })
  })
})

test('who stashes their own code while an agent’s command runs has taken nothing away from the agent', async () => {
  const shop = gitProject()
  const files = ['a.js', 'b.js', 'c.js']
  for (const file of files) shop.commit(file, 'old\n')
  const stashMine = async () => {
    for (const file of files) shop.write(file, 'mine\n')
    shop.git('stash')
  }
  await hold(shop.stage(6), {}, async tree => {
    await tree.guard('build', stashMine, undefined, changed => {
      const suspectOf = suspectFinder(shop.path, changed)
      return path => suspectOf(path, false)
    })
    shop.git('stash', 'pop')
    expect(await tree.uncommitted()).toMatchObject({ own: [], users: files })
  })
})

test('who only goes on writing while a program runs finds nothing new in their stash', async () => {
  const shop = gitProject()
  shop.write('README.md', 'A shop\n\nIt sells bo')
  shop.write('notes.txt', 'one\ntwo\n')
  await hold(shop.stage(7), {}, async tree => {
    const goOn = async () => shop.write('README.md', '# A shop\n\nIt sells books.\n\nOpen daily.\n')
    expect(await tree.guard('test', goOn)).toEqual({ result: undefined, stashed: null })
    await tree.guard('test', async () => shop.write('notes.txt', 'two\none\n'))
  })
  const stashed = shop.git('stash', 'list', '--format=%gd')
  expect([stashed, shop.at('stash@{0}', 'notes.txt')]).toEqual(['stash@{0}', 'one\ntwo'])
})

test('what is saved while changes go into the stash stays', async () => {
  const shop = gitProject()
  const saved = join(shop.folder, 'saved')
  writeFileSync(saved, 'newer\n')
  const env = replaceGit(
    shop,
    `case "$*" in *"stash store"*) mv '${saved}' "$2/README.md" ;; esac
exec git "$@"`,
  )

  await hold(shop.stage(1), { env }, async tree => {
    const work = async () => shop.write('README.md', 'Rewritten\n')
    await tree.guard('outside the premise', work, ['.vask/specs'])
  })
  expect([shop.read('README.md'), shop.status()]).toEqual(['newer\n', ' M README.md'])
  expect(shop.at('stash', 'README.md')).toBe('Rewritten')
})

test('unfinished work that an agent was changing when the application was killed is in the stash', async () => {
  const shop = gitProject()
  shop.write('README.md', 'Mine\n')
  await new Promise<void>(killed => {
    const work = () => {
      shop.write('README.md', 'Rewritten\n')
      killed()
      return new Promise(() => {})
    }
    void hold(shop.stage(1), {}, tree => tree.guard('outside the premise', work, ['.vask/specs']))
  })

  await startAnew(shop)
  const restarted = await import('./hold')
  for (const _ of ['first', 'second']) await restarted.hold(shop.stage(1), {}, async () => {})
  expect([shop.read('README.md'), shop.at('stash', 'README.md')]).toEqual(['Rewritten\n', 'Mine'])
  expect(shop.git('stash', 'list').split('\n')).toHaveLength(1)
})

test.each([
  ['was deleted', (file: string) => rmSync(file)],
  ['is only half there', (file: string) => truncateSync(file, 20)],
])('an agent’s unfinished work stays the agent’s when the record of it %s', async (_, lose) => {
  const shop = gitProject()
  await hold(shop.stage(6), {}, tree => tree.guard('build', async () => shop.write('half.md', 'half\n')))
  lose(join(shop.path, '.git/plovin/written.json'))
  await hold(shop.stage(6), {}, async tree => {
    expect(await tree.uncommitted()).toMatchObject({ own: ['half.md'], users: [] })
  })
})

test.runIf(process.platform === 'linux')(
  'an agent’s file is committed also when its name isn’t UTF-8',
  async () => {
    const shop = gitProject()
    const name = Buffer.from('caf\xe9 "1".txt', 'latin1')
    await hold(shop.stage(6), {}, async tree => {
      const write = async () => writeFileSync(Buffer.concat([Buffer.from(`${shop.path}/`), name]), 'menu')
      await tree.guard('build', write)
      await commitStage(shop.stage(6), wording)
    })
    expect(shop.git('show', '--name-only', '--format=', 'HEAD')).toBe(String.raw`"caf\351 \"1\".txt"`)
    expect(shop.status()).toBe('')
  },
)

/** How agents may lose the user's work while they build or fix, when they may write everywhere. */
const losses: [description: string, lose: (shop: GitProject) => void][] = [
  ['overwrites it', shop => ['README.md', 'notes.txt'].map(path => shop.write(path, 'Rewritten\n'))],
  [
    'overwrites and commits it',
    shop => {
      shop.write('notes.txt', 'Rewritten\n')
      shop.commit('README.md', 'Rewritten\n')
    },
  ],
  [
    'gives up what it has tried',
    shop => {
      shop.git('checkout', '--', '.')
      rmSync(join(shop.path, 'notes.txt'))
    },
  ],
  [
    'goes back to the last commit and clears up',
    shop => {
      shop.git('reset', '--quiet', '--hard')
      shop.git('clean', '--quiet', '-fdx')
    },
  ],
]

test.each(losses)('an agent that %s loses nothing of the user’s unfinished work', async (_, lose) => {
  const shop = gitProject()
  shop.commit('.gitignore', '.env\n')
  shop.write('README.md', 'Mine\n')
  shop.write('notes.txt', 'mine\n')
  shop.write('.env', 'KEY=1\n')

  await hold(shop.stage(6), {}, async tree => {
    const first = await tree.guard('build', async () => shop.write('app.ts', 'half done\n'))
    expect(first.stashed).toBeNull()

    const { stashed } = await tree.guard('build', async () => {
      shop.write('app.ts', 'done\n')
      lose(shop)
    })
    expect(stashed).toBe('plovin: unfinished work as it was before an agent or a check')

    const stashedFiles = shop.git('diff', '--name-only', 'stash^1', 'stash').split('\n')
    expect(stashedFiles).toEqual(['README.md', 'notes.txt'])
    expect(stashedFiles.map(path => shop.at('stash', path))).toEqual(['Mine', 'mine'])
    expect(shop.read('.env')).toBe('KEY=1\n')
  })
  expect(shop.git('stash', 'list').split('\n')).toHaveLength(1)
})

test('the user’s unfinished work stays theirs when the application adds to it, or puts it back', async () => {
  const shop = gitProject()
  shop.write('README.md', 'Mine\n')
  await hold(shop.stage(6), {}, async ({ path, guard }) => {
    const lose = () => guard('build', async () => shop.write('README.md', 'Rewritten\n'))
    await writeInside(path, 'README.md', 'Mine\nbuilt\n')
    await lose()
    await writeInside(path, 'README.md', 'Mine\n', { isBack: true })
    await lose()
    await writeInside(path, 'README.md', 'A document\n')
    expect((await lose()).stashed).toBeNull()
  })
  expect(['stash@{1}', 'stash'].map(entry => shop.at(entry, 'README.md'))).toEqual(['Mine\nbuilt', 'Mine'])
})

test('what git ignores is back when an agent has deleted it, unless programs make it anew', async () => {
  const shop = gitProject()
  const ofUser = ['config/master.key', 'dev.db', 'dev.db-wal', 'uploads/a/photo.jpg']
  /** Programs make these anew. */
  const ofPrograms = [
    'dist/app.js',
    'old.db-wal',
    'server.pid',
    'src/cart.test.js',
    'uploads/.cache/a',
    'web/node_modules/a/index.js',
  ]
  /** Too many, or too large, to be kept for each turn. */
  const tooLarge = ['many/1.txt', 'movie.mp4']
  const ignored = ['*.db*', '*.js', '*.key', '*.pid', '*.mp4', 'uploads', 'dist', 'node_modules', 'many']
  shop.commit('.gitignore', ignored.join('\n'))

  for (const file of [...ofUser, ...ofPrograms, ...tooLarge, 'old.db', 'test.db']) shop.write(file, 'before')
  for (let number = 0; number <= 1000; number++) shop.write(`many/${number}.txt`, '')
  truncateSync(join(shop.path, 'movie.mp4'), 2 ** 25)

  await hold(shop.stage(6), {}, async tree => {
    await tree.guard('build', async () => {
      shop.git('clean', '--quiet', '-fdx')
      for (const database of ['old.db', 'test.db']) shop.write(database, 'made anew')
    })
  })
  const files = shop.git('ls-files', '--others').split('\n')
  expect(files).toEqual([...ofUser, 'old.db', 'test.db'].toSorted())
  expect([shop.read('uploads/a/photo.jpg'), shop.read('test.db')]).toEqual(['before', 'made anew'])
})

test('keys that an agent overwrites stay beside the new ones, and those that it adds leave nothing behind', async () => {
  const shop = gitProject()
  shop.commit('.gitignore', '.env*\n')
  shop.write('.env', 'KEY=1\n')
  await hold(shop.stage(6), {}, async tree => {
    await tree.guard('build', async () => shop.write('.env', 'KEY=1\nPORT=3000\n'))
    expect(shop.git('status', '--porcelain', '--ignored')).toBe('!! .env')
    await tree.guard('build', async () => shop.write('.env', 'KEY=\n'))
  })
  expect([shop.read('.env'), shop.read('.env.recovered')]).toEqual(['KEY=\n', 'KEY=1\nPORT=3000\n'])
  await hold(shop.stage(6), {}, async tree => {
    for (const text of ['PORT=3000\n', 'KEY=1\n', 'KEY=\n']) {
      await tree.guard('build', async () => shop.write('.env', text))
    }
  })
  expect(shop.git('ls-files', '--others').split('\n')).toEqual(['.env', '.env.recovered', '.env.recovered-2'])
})

test('the user’s version that lies beside a file is in no commit of an agent, and outlives that it clears up', async () => {
  const shop = gitProject()
  const beside = 'README.md.recovered'
  shop.write(beside, 'Mine\n')
  shop.write('.envrc.recovered', 'KEY=1\n')

  await hold(shop.stage(6), {}, async tree => {
    await tree.guard('build', async () => shop.commit('app.ts', 'app\n'))
    expect([shop.git('ls-files'), shop.read(beside)]).toEqual(['README.md\napp.ts', 'Mine\n'])
    await tree.guard('build', async () => {
      shop.git('clean', '--quiet', '-fd')
      shop.git('reflog', 'expire', '--expire=now', '--all')
      shop.git('gc', '--quiet', '--prune=now')
    })
  })
  expect(shop.at('stash', beside)).toBe('Mine')
  expect(shop.status()).toBe('?? .envrc.recovered')
  expect(shop.git('for-each-ref', 'refs/worktree')).toBe('')
})

test('what the user has stashed outlives that an agent throws away what it takes for its own', async () => {
  const shop = gitProject()
  for (const text of ['older', 'newer']) {
    shop.write('README.md', `${text}\n`)
    shop.git('stash', 'push', '--quiet', '--message', text)
  }
  const before = shop.git('stash', 'list')
  await hold(shop.stage(6), {}, async tree => {
    // There is nothing to stash.
    await tree.guard('build', async () => shop.git('stash', '--quiet'))
    await tree.guard('build', async () => shop.git('stash', 'drop', '--quiet'))
    expect(shop.git('stash', 'list')).toBe(before)
    await tree.guard('build', async () => shop.git('stash', 'clear'))
  })
  expect(shop.git('stash', 'list')).toBe(before)
  expect(shop.at('stash@{0}', 'README.md')).toBe('newer')
})

/** What an agent changes where it has no business, and the files that go into the stash for it. */
const changes: [description: string, change: (shop: GitProject) => void, stashedFiles: string[]][] = [
  [
    'a file that git is told to ignore',
    shop => {
      shop.git('rm', '--quiet', '--cached', 'keys.txt')
      shop.write('.gitignore', 'keys.txt\nlocal.db\n')
      shop.write('keys.txt', 'newer\n')
    },
    ['.gitignore', 'keys.txt'],
  ],
  ['rules without the user’s own files', shop => shop.write('.gitignore', 'dist\n'), ['.gitignore']],
  [
    'a folder in place of a file',
    shop => {
      rmSync(join(shop.path, 'keys.txt'))
      shop.write('keys.txt/local.db', '')
      shop.write('keys.txt/a.txt', '')
    },
    ['keys.txt', 'keys.txt/a.txt', 'keys.txt/local.db'],
  ],
  [
    'a file in place of a folder',
    shop => {
      rmSync(join(shop.path, 'docs'), { recursive: true })
      shop.write('docs', '')
    },
    ['docs', 'docs/a.md'],
  ],
]

test.each(changes)(
  '%s: all of it is in the stash, and the folder as it was',
  async (_, change, stashedFiles) => {
    const shop = gitProject()
    shop.write('.gitignore', 'local.db\n')
    shop.write('docs/a.md', 'old\n')
    shop.commit('keys.txt', 'old\n')
    const mine = ['docs/a.md', 'keys.txt', 'local.db']
    for (const path of mine) shop.write(path, 'mine\n')

    await hold(shop.stage(1), {}, tree => tree.guard('outside', async () => change(shop), ['.vask/specs']))
    expect(mine.map(shop.read)).toEqual(mine.map(() => 'mine\n'))
    expect(shop.status()).toBe(' M docs/a.md\n M keys.txt')

    const inStash = shop.git('diff', '--name-only', '--no-renames', 'HEAD', 'stash')
    expect(inStash.split('\n')).toEqual(stashedFiles)
  },
)

test('commits that a user makes while an agent works have a name when the agent’s are taken back', async () => {
  const shop = gitProject()
  await hold(shop.stage(6), {}, async tree => {
    const head = await tree.head()
    await tree.guard('fix', async () => {
      shop.commit('mine.ts', 'mine\n')
      shop.write('fix.ts', 'half a fix\n')
      shop.git('add', '--all')
      execFileSync('git', ['-C', shop.path, 'commit', '--quiet', '--message', 'Half a fix'], {
        env: { ...process.env, ...MARKS_AGENT },
      })
    })
    await tree.uncommitAgentWork(head!)
    expect(await tree.head()).toBe(head)
    await tree.stash('a fix', ['fix.ts', 'mine.ts'])
  })
  expect(shop.subjects('--branches=plovin-kept-*').slice(0, 2)).toEqual(['Half a fix', 'Change mine.ts'])
})

test('what an agent commits itself goes without the files with keys, and keeps what it has merged', async () => {
  const shop = gitProject()
  shop.git('switch', '--quiet', '--create', 'theirs')
  shop.commit('.env.test', 'KEY=public\n')
  shop.git('switch', '--quiet', 'main')

  await hold(shop.stage(6), {}, tree =>
    tree.guard('build', async () => {
      shop.commit('.env', 'KEY=secret\n')
      shop.git('merge', '--quiet', '--no-ff', '--message', 'Take theirs', 'theirs')
      shop.git('rm', '--quiet', '--cached', '.env')
      shop.commit('app.ts', 'app\n')
    }),
  )
  expect(shop.git('log', '--format=%h', 'HEAD', '--', '.env')).toBe('')
  expect(shop.git('ls-tree', '--name-only', 'HEAD').split('\n')).toEqual(['.env.test', 'README.md', 'app.ts'])
  expect(shop.git('merge-base', 'HEAD', 'theirs')).toBe(shop.git('rev-parse', 'theirs'))
  expect([shop.read('.env'), shop.status()]).toEqual(['KEY=secret\n', '?? .env'])
})

test('an agent that commits everything leaves the user’s files as they were', async () => {
  const shop = gitProject()
  shop.write('README.md', 'Half a thought\n')
  shop.write('salaries.txt', 'private\n')
  await hold(shop.stage(6), {}, tree =>
    tree.guard('build', async () => {
      shop.write('app.ts', 'app\n')
      shop.git('add', '--all')
      execFileSync('git', ['-C', shop.path, 'commit', '--quiet', '--message', 'All of it'], {
        env: { ...process.env, ...MARKS_AGENT },
      })
    }),
  )
  expect(shop.git('show', '--name-only', '--format=%s', 'HEAD')).toBe('All of it\n\napp.ts')
  expect(shop.status()).toBe(' M README.md\n?? salaries.txt')
})

test('a README that a command has only formatted is committed, and one with new words waits for the user', async () => {
  const shop = gitProject()
  shop.commit('use.md', '* one\n* two\n')
  const phase: PhaseTarget = { ...shop.stage(6), phase: { number: 1, name: 'Cart' } }
  await hold(phase, {}, async tree => {
    const format = async () => {
      shop.write('use.md', '- one\n- two\n')
      shop.write('README.md', 'A shop, half\n')
    }
    await tree.guard('build', format, undefined, () => () => 'unsure')
    expect((await commitPhase(phase, { subject: 'style: format' })).commit?.files).toEqual(['use.md'])
  })
  expect(shop.status()).toBe(' M README.md')
})

test('what the user hasn’t committed is theirs also when an agent’s formatter has gone over it', async () => {
  const shop = gitProject()
  const write = (item: string, quote: string) => {
    shop.write('salaries.md', `${item} Ann 5000\n`)
    shop.write('README.md', `${item} half a thought\n`)
    shop.write('draft.js', `pay(${quote}Ann${quote})\n`)
  }
  write('*', '"')
  const format = async () => write('-', "'")
  await hold(shop.stage(6), {}, tree => tree.guard('build', format))
  expect(await usersFiles(shop.checkout)).toEqual(
    ['README.md', 'draft.js', 'salaries.md'].map(path => ({ path, belongs: false, asks: true })),
  )
})

test('a file of the user that an agent moves or copies stays out of all commits, and one that it makes executable doesn’t', async () => {
  const shop = gitProject()
  shop.commit('run.sh', 'run\n')
  shop.write('deploy_key', `-----BEGIN OPENSSH PRIVATE KEY-----\n`)
  shop.write('empty.txt', '')
  const phase: PhaseTarget = { ...shop.stage(6), phase: { number: 1, name: 'Cart' } }
  const commitOfTurn = (work: () => void) =>
    hold(phase, {}, async tree => {
      await tree.guard('build', async () => work())
      return (await commitPhase(phase, { subject: 'feat: deploy' })).commit?.files
    })

  const files = await commitOfTurn(() => {
    shop.write('keys/deploy', shop.read('deploy_key'))
    rmSync(join(shop.path, 'deploy_key'))
    shop.write('new.txt', '')
    chmodSync(join(shop.path, 'run.sh'), 0o755)
  })
  expect(files).toEqual(['new.txt', 'run.sh'])

  await commitOfTurn(() => {
    shop.write('app.ts', 'app\n')
    shop.write('copy', shop.read('keys/deploy'))
    shop.git('add', '--all')
    execFileSync('git', ['-C', shop.path, 'commit', '--quiet', '--message', 'All of it'], {
      env: { ...process.env, ...MARKS_AGENT },
    })
  })
  expect(shop.git('show', '--name-only', '--format=', 'HEAD')).toBe('app.ts')
  expect(shop.status()).toBe('?? copy\n?? empty.txt\n?? keys/')
})

test('an agent’s work is committed where the user had only deleted the file, or changed its mode or line ends', async () => {
  const shop = gitProject()
  for (const file of ['gone.ts', 'mode.ts', 'ends.ts', 'text.ts']) shop.commit(file, 'one\ntwo\n')
  rmSync(join(shop.path, 'gone.ts'))
  chmodSync(join(shop.path, 'mode.ts'), 0o755)
  shop.write('ends.ts', 'one\r\ntwo\r\n')
  shop.write('text.ts', 'one\ntwo\nprivate\n')
  const phase: PhaseTarget = { ...shop.stage(6), phase: { number: 1, name: 'Cart' } }
  await hold(phase, {}, async tree => {
    await tree.guard('build', async () => {
      for (const file of ['gone.ts', 'mode.ts', 'ends.ts']) shop.write(file, 'three\n')
      shop.write('text.ts', 'one\ntwo\nprivate\nthree\n')
    })
    const { commit } = await commitPhase(phase, { subject: 'feat: cart' })
    expect(commit?.files).toEqual(['ends.ts', 'gone.ts', 'mode.ts'])
  })
})

test('conflicts that an agent resolves leave nothing in the user’s stash', async () => {
  const shop = gitProject()
  const phase: PhaseTarget = { ...shop.stage(6), phase: { number: 1, name: 'Cart' } }
  await hold(phase, {}, async tree => {
    await tree.guard('build', async () => shop.write('README.md', 'A shop with a cart\n'))
    await commitPhase(phase, { subject: 'feat: cart' })
    const theirs = shop.colleague()
    theirs.commit('README.md', 'A shop with books\n')
    theirs.git('push', '--quiet')
    shop.write('notes.txt', 'mine\n')

    expect(await startBaseMerge(phase)).toMatchObject({ conflicts: ['README.md'] })
    await tree.guard('resolve', async () => shop.write('README.md', 'A shop with books and a cart\n'))
    await commitPhase(phase, { subject: 'Merge main' })
  })
  expect(shop.remote.at(shop.branch(), 'README.md')).toBe('A shop with books and a cart')
  expect([shop.status(), shop.git('stash', 'list')]).toEqual(['?? notes.txt', ''])
})

test.each([
  ['begins', 'merge --quiet --no-edit origin/main'],
  ['concludes', 'commit --quiet --no-edit'],
])('a merge that an agent %s itself brings all that others have written', async (verb, command) => {
  const shop = gitProject()
  const phase: PhaseTarget = { ...shop.stage(6), phase: { number: 1, name: 'Cart' } }
  await hold(phase, {}, async tree => {
    await tree.guard('build', async () => shop.write('cart.ts', 'done\n'))
    await commitPhase(phase, { subject: 'feat: cart' })
    const theirs = shop.colleague()
    theirs.commit('README.md', 'A shop with books\n')
    theirs.git('push', '--quiet')
    shop.git('fetch', '--quiet')
    if (verb === 'concludes') await startBaseMerge(phase)
    const merge = async () => {
      execFileSync('git', ['-C', shop.path, ...command.split(' ')], {
        env: { ...process.env, ...MARKS_AGENT },
      })
    }
    await tree.guard('resolve', merge, undefined, () => () => 'unsure')
  })
  expect(shop.at('HEAD', 'README.md')).toBe('A shop with books')
  expect(shop.status()).toBe('')
})

test('what a user commits while an agent commits a key is still known for theirs', async () => {
  const shop = gitProject()
  await hold(shop.stage(6), {}, async tree => {
    const head = await tree.head()
    await tree.guard('build', async () => {
      shop.commit('wip.ts', 'mine\n')
      shop.write('.env', 'KEY=secret\n')
      shop.git('add', '--all')
      execFileSync('git', ['-C', shop.path, 'commit', '--quiet', '--message', 'Work'], {
        env: { ...process.env, ...MARKS_AGENT },
      })
    })
    expect(await ownWork(shop.stage(6))).toMatchObject([{ subject: 'Change wip.ts' }])
    await tree.uncommitAgentWork(head!)
  })
  expect(shop.git('ls-files').split('\n')).toEqual(['README.md', 'wip.ts'])
})

test('one phase is merged while the next one is being built', async () => {
  const shop = gitProject()
  const [first, second] = ['Sign in', 'Billing'].map((name, index) => ({
    ...shop.stage(6),
    phase: { number: index + 1, name },
  })) as [PhaseTarget, PhaseTarget]

  const build = (phase: PhaseTarget, file: string, meanwhile = async () => {}) =>
    hold(phase, {}, async tree => {
      shop.make(file, 'done\n')
      await meanwhile()
      expect((await commitPhase(phase, { subject: `feat: ${file}` })).commit?.files).toEqual([file])
      expect(shop.branch()).toBe(tree.branch)
    })

  await build(first, 'a.ts')
  await build(second, 'b.ts', async () => {
    await mergePhaseLocally(first)
    // What needs the folder says who has it.
    await expect(startBaseMerge(first)).rejects.toThrow('Stage 06 is working in this checkout.')
  })
  expect(shop.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual(['README.md', 'a.ts'])
})

test('a stage that tests the product has what reached the base branch after its own first work', async () => {
  const shop = gitProject()
  await hold(shop.stage(7), {}, async () => {})
  await commitFiles(shop.stage(7), { subject: 'docs: what was found' }, [
    { path: 'result.md', content: 'red\n' },
  ])
  await commitFiles(shop.stage(6), { subject: 'fix: greet' }, [{ path: 'greet.js', content: 'welcome\n' }])
  shop.approve(6)
  await mergeStage(shop.stage(6))

  await hold(shop.stage(7), {}, async tree => {
    await tree.followBase()
    expect([shop.read('greet.js'), shop.read('result.md'), shop.branch()]).toEqual([
      'welcome\n',
      'red\n',
      tree.branch,
    ])
    const before = await tree.head()
    await tree.followBase()
    expect(await tree.head()).toBe(before)
  })

  const other = shop.colleague()
  await commitFiles(shop.stage(7), { subject: 'fix: greet here' }, [{ path: 'greet.js', content: 'hello\n' }])
  other.commit('greet.js', 'olá\n')
  other.git('push', '--quiet', 'origin', 'HEAD:main')
  await hold(shop.stage(7), {}, async tree => {
    await tree.catchUp()
    await expect(tree.followBase()).rejects.toThrow(
      /^What has reached main since conflicts .* in greet\.js\./,
    )
    expect([shop.read('greet.js'), shop.status()]).toEqual(['hello\n', ''])
  })
})

test('what somebody has opened again since reaches nobody by a test of the product', async () => {
  const shop = gitProject()
  await writeSpec(shop, 'approved\n')
  shop.approve(1)
  await mergeStage(shop.stage(1))
  // This computer hasn't heard yet that the stage is open again.
  const { checkout, ...facts } = shop.stage(7)
  const outdatedTarget = { checkout, ...structuredClone(facts) }

  // The time of a merge is kept in whole seconds, so the next change has to come in another one.
  await wait(1100)
  Object.assign(shop.stage(1).stage, { status: 'needs_review', gate: { approvedAt: null } })
  await writeSpec(shop, 'half written\n')
  await strangeService(() => ({ body: JSON.stringify({ data: shop.project }) }))
  await hold(outdatedTarget, {}, async tree => {
    await tree.catchUp()
    await tree.followBase()
  })
  expect(shop.remote.at('main', SPEC)).toBe('approved')
})
