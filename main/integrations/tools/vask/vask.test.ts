/*
 * Takes the VASK adapter through its whole course: the program is installed, its commands are
 * copied, Claude Code is asked for them, and then files are changed or deleted to see how the
 * status follows. Within a test, each step builds on the files that the steps before it left, so
 * their order matters. The manifest in `vaskFolder()` is what ties them together: `signIn` leads
 * to its being written, `detect` reads it, and the tests alter it to imitate newer or damaged
 * installations. The last test asks for the commands as a stage on OpenCode does.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testContext, testTools } from '../../for-tests'
import { vask } from './adapter'
import { vaskFolder } from './installed'
import { ensureOpenCodeCommands } from './opencode-commands'

const install = async (env: Record<string, string>) =>
  vask.install('npm', await vask.detect(env), testContext(env).context)

/**
 * Needs a manifest that is already there, or reading it throws. Just the given top-level fields
 * are replaced, so the list of files in `targets` survives a change of `version`.
 */
function changeManifest(change: Record<string, unknown>) {
  const file = join(vaskFolder(), '.vask-manifest.json')
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...change }))
}

test('installs the program, then its commands, and Claude Code shows that it loads them', async () => {
  const { env, home } = testTools('claude')
  expect(await install(env)).toEqual({ ok: true, message: 'VASK installed.' })
  const bare = await vask.detect(env)
  expect(bare).toMatchObject({
    state: 'ready',
    auth: { state: 'signed_out' },
    signInModes: [{}, { mode: 'codex' }],
  })
  // The program alone isn't enough: Claude Code starts, but nothing has copied the commands yet.
  const { context, lines } = testContext(env)
  expect(await vask.probe(bare, context)).toMatchObject({
    ok: false,
    message: 'Claude Code started, but it doesn’t list any /vask:* command. Install them again.',
  })

  expect(await vask.signIn('claude_code', bare, context, () => {})).toMatchObject({ ok: true })
  const status = await vask.detect(env)
  expect(status.auth).toMatchObject({
    state: 'signed_in',
    label: 'Claude Code',
    detail: expect.stringMatching(
      /^Commands v\d\S* · \d+ files · installed on .* from a local checkout \(.*\)\. Also in OpenCode\.$/,
    ),
  })
  // The first label has no "(and add them to OpenCode)", because `signIn` has put them there
  // although the mode names Claude Code alone.
  expect(status.signInModes).toEqual([
    { mode: 'claude_code', label: 'Reinstall the commands' },
    { mode: 'codex', label: 'Also install them for Codex' },
  ])
  expect(await vask.configFor(status)).toMatchObject({ agents: 'Claude Code, OpenCode' })
  const probe = await vask.probe(status, context)
  expect(probe).toMatchObject({ ok: true, tokensUsed: 0, reply: expect.stringContaining('/vask:start') })
  expect(lines().at(-1)).toBe(`vask: ${probe.reply}`)

  // Higher than any version the program has here, so the choices shrink to the one that replaces
  // it.
  changeManifest({ version: '99.0.0' })
  expect((await vask.detect(env)).signInModes).toEqual([
    {
      mode: 'claude_code',
      label: expect.stringMatching(/^Replace with v\d\S* from the CLI \(older than v99\.0\.0\)$/),
    },
  ])
  // One lost file is enough for Claude Code to count as signed out, but the detail still tells
  // this from commands that were never installed.
  const { targets } = JSON.parse(readFileSync(join(vaskFolder(), '.vask-manifest.json'), 'utf8'))
  rmSync(targets.claude[0])
  expect((await vask.detect(env)).auth.detail).toMatch(/^1 of the \d+ files .* missing in Claude Code/)
  // What else belongs to them may still be there.
  rmSync(join(home, '.claude/commands'), { recursive: true })
  expect((await vask.detect(env)).auth.state).toBe('signed_out')
})

test('a damaged list of installed files is none', async () => {
  const { env } = testTools()
  await install(env)
  // Installing the program doesn't copy the commands, so the folder may not be there yet.
  mkdirSync(vaskFolder(), { recursive: true })
  // In the third text, 7 isn't a list and becomes an empty one, which doesn't count as installed.
  // In the fourth, the null `targets` gives way to the older `files`, whose single file doesn't
  // exist.
  for (const text of ['', '[]', '{"targets":{"claude":7}}', '{"targets":null,"files":["/no/such/file"]}']) {
    writeFileSync(join(vaskFolder(), '.vask-manifest.json'), text)
    expect((await vask.detect(env)).auth.state, text).toBe('signed_out')
  }
})

test('stages that need the commands in OpenCode share one installation', async () => {
  const tools = testTools()
  const ensure = (...commands: string[]) => ensureOpenCodeCommands(tools.env, commands)
  expect(await ensure('vask-start')).toMatchObject({
    error: { message: expect.stringContaining('the VASK CLI isn’t installed') },
  })
  await install(tools.env)
  // Both calls find commands missing and overlap, so both get the answer of the one run, even
  // though they ask for different commands.
  const both = await Promise.all([ensure('vask-start'), ensure('vask-start', 'vask-spec')])
  expect(both).toEqual(Array(2).fill({ ok: true, data: { installed: true } }))
  expect(await ensure('vask-start')).toEqual({ ok: true, data: { installed: false } })
  expect(await ensure('vask-start', 'vask-dance')).toMatchObject({
    error: {
      message: 'The installed VASK CLI doesn’t ship /vask-dance for OpenCode. Update VASK in Integrations.',
    },
  })
  // `vask-dance` is still missing, so the call gets as far as comparing versions. With
  // `vask-start` alone it would have ended before that.
  changeManifest({ version: '99.0.0' })
  expect(await ensure('vask-dance')).toMatchObject({
    error: { message: expect.stringContaining('would replace Claude Code’s v99.0.0') },
  })
})
