// The real assistants as clients of the application's own MCP server: each is connected with what the settings page gives to
// copy, calls a tool, and calls it again in the same turn after the application was restarted.

import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runCodexTurn } from '../../main/agents/codex/run'
import { runAgentTurn } from '../../main/agents/run-turn'
import { listActivity } from '../../main/mcp-support/mcp-server/activity'
import { freePort } from '../../main/mcp-support/mcp-server/for-tests'
import { setPrefs } from '../../main/mcp-support/mcp-server/prefs'
import { startMcpServer, status, stopMcpServer } from '../../main/mcp-support/mcp-server/server'
import { setBridgeProgram } from '../../main/mcp-support/mcp-server/stdio'
import { appendRunLogs, createArtifact, createProject, startRun } from '../../main/session'
import { must, testServices } from '../../main/session/for-tests'
import { line } from '../../main/stages/common/log'
import { clientConfigs } from '../../renderer/settings/mcp-server/clients'
import { readCalls } from '../doubles/log'
import { makeModel } from '../doubles/model'
import { startWebDoubles } from '../doubles/web'
import { AGENTS, type Agent, ENGINE, realEnv } from './programs'

const MODEL = 'm1'

/** How long the model takes for its second answer: long enough for the application to be restarted meanwhile. */
const THINKING_MS = 3000

/** The computer on which an assistant is connected. */
interface Computer {
  env: Record<string, string>
  /** Puts a file into the user's home folder. */
  put(path: string, content: string): void
  /** Where the model answers. */
  platform: string
}

type Way = 'http' | 'stdio'

/**
 * Codex waits only a second for an MCP server, and then asks its model without the server's tools. On a computer that is busy with
 * these tests, a second may be too short: with this setting it waits.
 */
const WAIT_FOR_SERVER = 'required = true'

interface Assistant {
  /** What it calls the server's tool `whoami`. */
  tool: string
  /** What Codex calls the server. */
  namespace?: string
  /** Puts the lines from the settings page where its user would: `lines` has them by client. */
  connect(computer: Computer, way: Way, lines: Record<string, string>): void
  /** The command that asks it who its user is, without a terminal. */
  ask: string[]
  /** How it is connected when it doesn't find the server again after a restart: its user has to say "/mcp refresh". */
  losesServerBy?: Way
}

const ASSISTANTS: Record<Agent, Assistant> = {
  claude: {
    tool: 'mcp__plovin-sdlc__whoami',
    connect({ env, put }, way, lines) {
      if (way === 'http') execFileSync('sh', ['-c', lines.claude!], { env, cwd: env.HOME })
      else put('.claude.json', lines.stdio!)
    },
    ask: ['claude', '-p', '--allowedTools', 'mcp__plovin-sdlc__whoami', '--', 'Who am I?'],
  },
  codex: {
    tool: 'whoami',
    namespace: 'mcp__plovin_sdlc',
    connect({ put, platform }, way, lines) {
      const { command, args, env } = JSON.parse(lines.stdio!).mcpServers['plovin-sdlc']
      const pairs = Object.entries(env).map(([name, value]) => `${name} = ${JSON.stringify(value)}`)
      const stdio = `[mcp_servers.plovin-sdlc]\ncommand = ${JSON.stringify(command)}\nargs = ${JSON.stringify(args)}\nenv = { ${pairs.join(', ')} }\n${WAIT_FOR_SERVER}`

      const provider = `[model_providers.plovin]\nname = "Plovin"\nbase_url = "${platform}/v1"\nenv_key = "GEMINI_API_KEY"\nwire_api = "responses"`
      const model = `model_provider = "plovin"\nmodel = "${MODEL}"`
      put('.codex/config.toml', [model, provider, way === 'http' ? lines.codex : stdio, ''].join('\n\n'))
    },
    ask: ['codex', 'exec', '--json', '--skip-git-repo-check', 'Who am I?'],
  },
  gemini: {
    tool: 'mcp_plovin-sdlc_whoami',
    connect({ put }, way, lines) {
      const servers = JSON.parse(way === 'http' ? lines.cursor! : lines.stdio!)
      const security = { auth: { selectedType: 'gemini-api-key' } }
      put('.gemini/settings.json', JSON.stringify({ security, ...servers }))
    },
    ask: ['gemini', '--skip-trust', '--yolo', '-p', 'Who am I?'],
    losesServerBy: 'http',
  },
  opencode: {
    tool: 'plovin-sdlc_whoami',
    connect({ put, platform }, way, lines) {
      const serverIn = (text: string) => JSON.parse(text).mcpServers['plovin-sdlc']
      const { command, args, env } = serverIn(lines.stdio!)
      const server =
        way === 'http'
          ? { type: 'remote', ...serverIn(lines.cursor!) }
          : { type: 'local', command: [command, ...args], environment: env }
      const provider = {
        npm: '@ai-sdk/openai-compatible',
        name: 'Plovin',
        options: { baseURL: `${platform}/v1`, apiKey: 'k' },
        models: { [MODEL]: { name: MODEL } },
      }

      const model = `plovin/${MODEL}`
      put(
        '.config/opencode/opencode.json',
        JSON.stringify({
          provider: { plovin: provider },
          model,
          small_model: model,
          mcp: { 'plovin-sdlc': server },
        }),
      )
    },
    ask: ['opencode', 'run', 'Who am I?'],
  },
}

/** Starts the MCP server, and connects the agent with it as its user would. */
async function connectAgent(agent: Agent, way: Way) {
  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)
  const web = await startWebDoubles(log, { model: model.serve })
  onTestFinished(() => web.close())
  const platform = web.address('model')

  const services = await testServices({ models: { address: platform, key: '' } })
  services.settings({ PLOVIN_USER_DATA_DIR: services.userData })
  setBridgeProgram(join(import.meta.dirname, '../../bridge-tool/mcp-bridge.mjs'))
  setPrefs({ enabled: true, port: await freePort() })
  await startMcpServer()
  onTestFinished(stopMcpServer)

  const home = join(services.userData, 'home')
  mkdirSync(home)
  const env = realEnv({ env: { HOME: home }, home, platform })
  const put = (path: string, content: string) => {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    writeFileSync(join(home, path), content)
  }
  const lines = Object.fromEntries(clientConfigs(status()).map(config => [config.id, config.text]))
  ASSISTANTS[agent].connect({ env, put, platform }, way, lines)
  return { env, home, model, asked: () => readCalls(log) }
}

/** As the settings page lists them, the newest first: `whoami: ok`. */
const listCalls = () => listActivity().map(({ tool, outcome }) => `${tool}: ${outcome}`)

/** Agent, way of the connection, what the test's name says of it, and whether the agent calls the tool again by itself. */
const RESTARTS = AGENTS.flatMap(agent =>
  (['http', 'stdio'] as const).map(way => {
    const findsServerAgain = ASSISTANTS[agent].losesServerBy !== way
    return [agent, way, findsServerAgain ? 'goes on after' : 'has to be told of', findsServerAgain] as const
  }),
)

test.each(RESTARTS)(
  '%s connects by %s, calls a tool, and %s a restart of the application',
  async (agent, way, _, findsServerAgain) => {
    const { env, home, model } = await connectAgent(agent, way)
    const { tool, namespace, ask } = ASSISTANTS[agent]
    const call = { tool, namespace, input: {} }
    model.plan(/./, { call }, { call, afterMs: THINKING_MS }, { text: 'You are Ines.' })

    const callsBefore = listCalls().length

    const [program = '', ...args] = ask
    const child = spawn(program, args, { cwd: home, env, stdio: ['ignore', 'pipe', 'pipe'] })
    onTestFinished(() => void child.kill())
    const output = Promise.all([text(child.stdout), text(child.stderr)])
    await expect.poll(listCalls, { timeout: 60_000 }).toHaveLength(callsBefore + 1)

    await stopMcpServer()
    await startMcpServer()

    expect((await output).join('\n')).toContain('You are Ines.')
    expect(listCalls().slice(0, -callsBefore || undefined)).toEqual(
      Array(findsServerAgain ? 2 : 1).fill('whoami: ok'),
    )
  },
)

/** A project with a run whose log is longer than some programs take, and every tool that neither asks a person nor needs an agent. */
async function inputOfEveryTool() {
  const source = { mode: 'existing', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id: projectId } = must(await createProject({ name: 'Shop', premise: 'Sell', source }))
  const { id: runId } = must(await startRun(projectId, 1, { trigger: 'user' }))

  const lines = Array.from({ length: 400 }, (_, index) =>
    line.assistant(`${index}: ${'I look into it. '.repeat(30)}`),
  )
  must(await appendRunLogs(runId, lines))

  const spec = { fileName: 'SPEC.md', contentType: 'text/markdown', content: '# Sell\n'.repeat(20_000) }
  must(await createArtifact(projectId, { ...spec, stageNumber: 1, producedByRunId: null }))

  const inProject = { projectId }
  return {
    whoami: {},
    list_workspaces: {},
    list_projects: {},
    create_project: { name: 'Bar', premise: 'Sell', sourceMode: 'existing', repositoryName: 'acme/bar' },
    get_project: inProject,
    update_project: { projectId, description: 'A shop' },
    get_stages: inProject,
    list_runs: {},
    get_run: { runId },
    get_run_logs: { runId },
    get_artifacts: inProject,
    read_artifact: { projectId, fileName: 'SPEC.md' },
    list_iterations: inProject,
    list_backlog: inProject,
    create_backlog_item: { projectId, title: 'Sell more' },
    team_overview: {},
    pause_project: inProject,
    resume_project: inProject,
  }
}

test.each(AGENTS)('%s understands the answers of the tools, lists among them', async agent => {
  const { env, home, model, asked } = await connectAgent(agent, 'http')
  const { tool, namespace, ask } = ASSISTANTS[agent]
  const tools = Object.entries(await inputOfEveryTool())
  const steps = tools.map(([name, input]) => ({
    call: { tool: tool.replace('whoami', name), namespace, input },
  }))
  model.plan(/./, ...steps, { text: 'All read.' })

  const [program = '', ...args] = ask
  // Claude Code is allowed all of the server's tools in place of one.
  const fullArgs = args.map(arg => (arg === tool ? 'mcp__plovin-sdlc' : arg))
  // Codex would ask before each tool that changes something, and nobody is there.
  if (agent === 'codex') fullArgs.splice(1, 0, '--dangerously-bypass-approvals-and-sandbox')
  const child = spawn(program, fullArgs, { cwd: home, env, stdio: ['ignore', 'pipe', 'pipe'] })
  onTestFinished(() => void child.kill())

  expect((await Promise.all([text(child.stdout), text(child.stderr)])).join('\n')).toContain('All read.')
  expect(listCalls().slice(0, tools.length).toReversed()).toEqual(tools.map(([name]) => `${name}: ok`))

  const requests = JSON.stringify(asked().map(({ body }) => body))
  expect(requests).not.toMatch(/structuredContent|invalid_type|Invalid input|exceeds maximum/i)
  // They stand in a list, in the stages, and at the end of the log.
  for (const part of ['items', 'stageStatuses', 'pendingGate', '399: I look']) {
    expect(requests).toContain(part)
  }
})

// An agent that gives work to agents would never come to an end.
test.each(AGENTS.flatMap(agent => (['http', 'stdio'] as const).map(way => [agent, way] as const)))(
  'a turn of the application’s own with %s is offered nothing of it by %s',
  async (agent, way) => {
    const { env, home, model, asked } = await connectAgent(agent, way)
    const { tool, namespace } = ASSISTANTS[agent]
    const work = { teammateId: 'mate', projectId: 'prj', stageNumber: 1 }
    const assign = { tool: tool.replace('whoami', 'assign_work'), namespace, input: work }
    model.plan(/./, { call: assign }, { call: { tool, namespace, input: {} } }, { text: 'All done.' })

    const callsBefore = listCalls().length

    const cwd = join(home, 'shop')
    mkdirSync(cwd)
    vi.stubEnv('HOME', home)
    onTestFinished(() => void vi.unstubAllEnvs())

    const tools = { tools: 'Read,Write,Bash', allowedTools: ['Bash'] }
    const turn = { cwd, prompt: 'Build the shop', sessionId: null, env, model: MODEL, ...tools }
    const runTurn = () => {
      if (agent === 'codex') return runCodexTurn(turn)
      return runAgentTurn({ ...turn, agent: { engine: ENGINE[agent], reason: null } })
    }
    expect(await runTurn()).toMatchObject({ error: null, text: 'All done.' })
    expect(listCalls()).toHaveLength(callsBefore)

    const offered = asked().map(({ body }) => (body as { tools?: unknown } | undefined)?.tools)
    expect(JSON.stringify(offered)).toMatch(/bash|exec_command|run_shell_command/i)
    expect(JSON.stringify(offered)).not.toMatch(/assign_work|whoami/)
  },
)
