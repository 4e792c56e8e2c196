import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testAgents } from '../for-tests'
import { codexSignedIn, configuredModel, withoutPlovinServer } from './account'
import { runCodexTurn } from './run'

const lost = { type: 'error', message: 'Reconnecting... 1/5 (connection closed)' }

test('a connection that comes back is no failure; one that doesn’t is its own', async () => {
  const agents = await testAgents(['codex'])
  const reconnects = { print: `${JSON.stringify(lost)}\n` }
  agents.planTurn(/One/, [reconnects, { say: 'Done.' }])
  expect(await runCodexTurn(agents.turn('One'))).toMatchObject({ ok: true, error: null })
  // The reason given at the end replaces the reconnect message that was kept before it.
  agents.planTurn(/Two/, [reconnects, { fail: 'exceeded retry limit, last status: 429 Too Many Requests' }])
  expect(await runCodexTurn(agents.turn('Two'))).toMatchObject({
    ok: false,
    error: 'exceeded retry limit, last status: 429 Too Many Requests',
  })
  // Both "401" and "Incorrect API key" mark a refused account. That leads to Integrations only
  // because the turn runs without `plovin`, on the user's own account.
  const refused = 'unexpected status 401 Unauthorized: Incorrect API key provided'
  agents.planTurn(/Four/, [{ fail: refused }])
  expect(await runCodexTurn(agents.turn('Four'))).toMatchObject({
    code: 'signed_out',
    way: { open: 'integrations', toolId: 'chatgpt' },
  })
  // With no reason given at the end, the reconnect message is what remains to explain the exit.
  agents.planTurn(/Three/, [reconnects, { exit: 1 }])
  expect(await runCodexTurn(agents.turn('Three'))).toMatchObject({ ok: false, error: lost.message })
})

test('runs on the platform from a home of its own', async () => {
  const agents = await testAgents(['codex'])
  // The configuration is in a temporary folder, so the program copies it out during the turn.
  const home = join(agents.folder, 'seen.toml')
  agents.planTurn(/Build/, [{ run: `cp "$CODEX_HOME/config.toml" '${home}'; stat -c %a "$CODEX_HOME"/*` }])
  // The quotes in the model's name show that it is escaped for TOML but left as it is in the
  // result.
  const plovin = { model: 'gpt "5"', token: 'key-to-the-gateway' }
  const result = await runCodexTurn({ ...agents.turn('Build'), plovin })
  expect(result).toMatchObject({ ok: true, model: 'ChatGPT · gpt "5"' })
  expect(readFileSync(home, 'utf8')).toMatch(
    /^model_provider = "plovin"\nmodel = "gpt \\"5\\""\n\n\[model_providers\.plovin\]\n[\s\S]*wire_api = "responses"\n/,
  )
  expect(readFileSync(home, 'utf8')).not.toContain(plovin.token)
  expect(agents.calls()[0]?.env).toMatchObject({ PLOVIN_API_TOKEN: plovin.token })
})

test('reads the user’s own settings', async () => {
  const agents = await testAgents(['codex'])
  const bin = join(agents.folder, 'bin/codex')
  expect(await codexSignedIn(bin, agents.env)).toBe(true)
  agents.set('codex', { account: null })
  expect(await codexSignedIn(bin, agents.env)).toBe(false)
  // There is no .codex folder yet. A file that can't be read counts as empty.
  expect(await configuredModel(agents.env)).toBe(null)
  mkdirSync(join(agents.home, '.codex'))
  const write = (text: string) => writeFileSync(join(agents.home, '.codex/config.toml'), text)
  write('approval = "never"\nmodel = "gpt-6"\n[profiles.x]\nmodel = "other"\n')
  expect(await configuredModel(agents.env)).toBe('gpt-6')
  write('[profiles.x]\nmodel = "other"\n')
  expect(await configuredModel(agents.env)).toBe(null)
  expect(await withoutPlovinServer(agents.env)).toEqual([])
  // Found by name, by bridge program or by address; figma has another port and stays. The table
  // `shop.env` mentions the bridge too, but is no server of its own, so `shop` is switched off
  // once.
  write(`[mcp_servers.plovin-sdlc]
url = "http://127.0.0.1:47821/mcp"
[mcp_servers.figma]
url = "http://127.0.0.1:3845/mcp"
[mcp_servers."shop"]
args = ["/opt/plovin/bridge-tool/mcp-bridge.mjs"]
[mcp_servers.shop.env]
HOME = "/mcp-bridge.mjs"
[mcp_servers.installed]
args = ["mcp-bridge"]
[mcp_servers.work]
url = "http://localhost:47821/mcp"
`)
  expect(await withoutPlovinServer(agents.env)).toEqual([
    '--config',
    'mcp_servers.plovin-sdlc.enabled=false',
    '--config',
    'mcp_servers.shop.enabled=false',
    '--config',
    'mcp_servers.installed.enabled=false',
    '--config',
    'mcp_servers.work.enabled=false',
  ])
})
