/*
 * Checks what a turn is offered by the integrations of its stage, from the choice of tools to the
 * cleaning up. Each test builds its own project, asks for a kit with a purpose, and applies it to
 * the options of a turn to see which servers, tool names and notes come out. What a kit has opened
 * for the turn lasts until `dispose`, so the tests look at relays and folders before and after
 * that call. Apps and the vault are replaced by small fakes, handed in as functions or written as
 * files to temporary folders.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ok } from '../../core/result'
import { testAgents } from '../for-tests'
import type { AgentTurnOptions } from '../turn'
import { penGuardLine } from './pen-dev'
import { importedFrom, stageIntegrations } from './stage-integrations'

/**
 * Two tools that read and one that deletes, so that the split into allowed and blocked shows. The
 * key is a string that can be searched for in the finished turn.
 */
const VAULT = {
  mcpUrl: 'https://127.0.0.1:27124/mcp/',
  key: 'key-of-the-vault',
  trust: { ca: 'PEM' },
  tools: ['vault_read', 'search_simple', 'vault_delete'],
  name: 'Notes',
  export: { enabled: true, folder: 'Plovin' },
}

/**
 * The turn belongs to stage 6. Pen.dev is listed only by stage 4, so an offer of it shows that the
 * earlier design stage counts as well.
 */
async function project({
  installed = [],
  ...platform
}: Parameters<typeof testAgents>[1] & { installed?: string[] } = {}) {
  const agents = await testAgents(installed, platform)
  const stage = (number: number, tools: string[]) => ({ number, tools })
  const stages = [stage(4, ['pen_dev', 'claude_code']), stage(6, ['obsidian', 'playwright', 'github'])]
  const offer = (purpose: 'spec' | 'plan' | 'task' | 'fix') =>
    stageIntegrations({
      project: { id: 'p1', stages: stages as never },
      stage: stages[1]!,
      cwd: agents.cwd,
      env: agents.env,
      purpose,
    })
  const write = (file: string, text: string) => {
    mkdirSync(dirname(join(agents.cwd, file)), { recursive: true })
    writeFileSync(join(agents.cwd, file), text)
  }
  return { agents, offer, write }
}

// All three tools are connected, but none can be used, and each one tells its own reason. For
// "spec" only Obsidian is tried: neither the browser nor the design gets a note there.
test('a turn is offered what its stage and the design before it list, as far as that can be used', async () => {
  const { agents, offer, write } = await project({ connected: ['obsidian', 'pen_dev', 'playwright'] })
  const tried = async (purpose: 'spec' | 'plan' | 'task') =>
    (await offer(purpose)).apply({} as Partial<AgentTurnOptions>).notes
  expect(await tried('spec')).toEqual(['Obsidian left out: it isn’t available yet.'])
  expect(await tried('task')).toEqual([
    'Obsidian left out: it isn’t available yet.',
    expect.stringMatching(/^Playwright left out: Playwright MCP isn’t installed on this/),
    'Pen.dev left out: the project has no .vask/design/design.pen yet (Screen flow writes it).',
  ])
  // With this file the design counts as coming from Figma, so the last note is about Figma. Figma
  // isn't among the connected tools, which gives a reason other than a missing design file.
  write('.vask/design/source.json', '{ "toolId": "figma" }\n')
  expect(await importedFrom(agents.cwd)).toBe('figma')
  expect((await tried('plan'))?.at(-1)).toBe('Figma left out: not connected in Integrations.')
})

test('without anything to offer, the turn stays as it is but for what it says', async () => {
  const { offer } = await project()
  const options = { notes: ['First.'], appendSystemPrompt: 'Be brief.' }
  const kit = await offer('spec')
  // The new note is added after the one that the turn already had, and no server or tool list
  // appears in the options.
  expect(kit.apply(options)).toEqual({
    ...options,
    notes: ['First.', 'Obsidian left out: it isn’t available yet.'],
  })
})

test('the notes come through a relay that ends with the turn, and their key stays here', async () => {
  const { agents, offer } = await project()
  const relays: unknown[] = []
  const closed: string[] = []
  agents.handIn({
    reachVault: async () => ok(VAULT),
    startRelay: async options => {
      relays.push(options)
      return { url: 'http://127.0.0.1:5/mcp/', token: 'relay-token', close: () => void closed.push('relay') }
    },
  })
  const kit = await offer('spec')
  // "vault_list" is one of the tools that may be read with, but this vault doesn't have it, so it
  // isn't asked for. "vault_delete" is held back although the vault has it.
  expect(relays).toMatchObject([{ allow: ['vault_read', 'search_simple'], upstream: VAULT.mcpUrl }])
  // The turn already has an entry named "obsidian", which the offer has to replace, while "own"
  // must come through untouched.
  const mcpServers = { own: { command: 'x', cwd: '/y' }, obsidian: { command: 'old' } }
  const options: Partial<AgentTurnOptions> = {
    mcpConfig: JSON.stringify({ mcpServers }),
    allowedTools: ['Bash'],
    appendSystemPrompt: 'Be brief.',
  }
  const turn = kit.apply(options)
  expect(JSON.parse(turn.mcpConfig!).mcpServers).toEqual({
    own: mcpServers.own,
    obsidian: {
      type: 'http',
      url: 'http://127.0.0.1:5/mcp/',
      headers: { Authorization: 'Bearer relay-token' },
    },
  })
  expect(turn.allowedTools).toEqual(['Bash', 'mcp__obsidian__vault_read', 'mcp__obsidian__search_simple'])
  expect(turn.disallowedTools).toEqual(['mcp__obsidian__vault_delete'])
  expect(turn.appendSystemPrompt).toMatch(
    /^Be brief\.\n\nIntegrations Plovin [\s\S]*notes vault “Notes”, read-only/,
  )
  expect(turn.notes).toEqual(['Integrations for this turn: Obsidian.'])
  // Searches the whole turn as text, so the key would be found in whichever option it had slipped
  // into.
  expect(JSON.stringify(turn)).not.toContain(VAULT.key)
  await kit.dispose()
  expect(closed).toEqual(['relay'])
})

test('the design is opened in Pen.dev, and every script there checks that it is the right one', async () => {
  const apps = mkdtempSync(join(tmpdir(), 'apps-'))
  onTestFinished(() => rmSync(apps, { recursive: true }))
  const { agents, offer, write } = await project({ settings: { PLOVIN_APPS_DIR: apps } })
  const opened = join(agents.folder, 'opened')
  // The server's file may be empty, as the test only compares its path with the command in the
  // turn.
  const server = join(apps, 'Pen/resources/app.asar.unpacked/out/mcp-server-linux-x64')
  mkdirSync(dirname(server), { recursive: true })
  writeFileSync(server, '')
  // Stands in for the app: it writes its first argument to a file, which shows what was opened.
  // `echo` ends it with a line break, hence the "\n" in the comparison below. The mode makes the
  // script executable.
  writeFileSync(join(apps, 'Pen/pen'), `#!/bin/sh\necho "$1" > '${opened}'\n`, { mode: 0o755 })
  write('.vask/design/design.pen', '{}')
  // A plan opens the design whether or not Pen.dev is running, so the result doesn't depend on the
  // processes of the computer that runs the test.
  const kit = await offer('plan')
  expect(kit.design).toEqual({ pen: true, figma: false })
  const document = join(agents.cwd, '.vask/design/design.pen')
  // Polled, because the script may not have written its file yet when the kit is ready. Until the
  // file exists the value is false, which doesn't match.
  await expect.poll(() => existsSync(opened) && readFileSync(opened, 'utf8')).toBe(`${document}\n`)
  const turn = kit.apply({} as Partial<AgentTurnOptions>)
  expect(JSON.parse(turn.mcpConfig!).mcpServers.pen_dev).toMatchObject({
    command: server,
    args: expect.any(Array),
  })
  expect(turn.appendSystemPrompt).toContain(`\n  ${penGuardLine('p1')}\n`)
  await kit.dispose()

  // Runs the guard as real code, with `GetVariables` passed in as a parameter. The quote in the id
  // p"1 checks the escaping: put between plain quotes, it would end the string early and the
  // script wouldn't parse.
  const guard = (variables?: object) => () =>
    new Function('GetVariables', penGuardLine('p"1'))(() => ({ variables }))
  expect(guard({ 'plovin-project': { value: 'p"1' } })).not.toThrow()
  expect(guard({ 'plovin-project': { value: 'p2' } })).toThrow('PLOVIN_WRONG_DOCUMENT')
  // A document without variables has to fail with the same error as a wrong one, not with a
  // TypeError from reading a property of undefined.
  expect(guard()).toThrow('PLOVIN_WRONG_DOCUMENT')
})

test('a browser has a folder for its pictures, which is gone afterwards', async () => {
  const { offer } = await project({ connected: ['playwright'], installed: ['playwright-mcp'] })
  const kit = await offer('fix')
  const { args } = JSON.parse(kit.apply({} as Partial<AgentTurnOptions>).mcpConfig!).mcpServers.playwright
  // The folder for pictures is the last argument of the server. It has to be read from the turn,
  // since the kit creates it under a name that the test doesn't know.
  const folder = args.at(-1)
  expect(existsSync(folder)).toBe(true)
  await kit.dispose()
  expect(existsSync(folder)).toBe(false)
})
