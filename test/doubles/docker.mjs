// Docker, as far as it runs what can't be downloaded here: the MCP server of SonarQube, and scanners. An engine with a list of
// images. It also reads compose files, for machines without Compose. For everything else there is a real one
// (`test/deploy-host`).

import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

const TOOLS = ['search_my_sonarqube_projects', 'get_project_quality_gate_status']

/** The scanners' images work on a folder of this machine, which they know by another name. */
const SCANNERS = {
  'semgrep/semgrep': () => import('./semgrep.mjs'),
  'sonarsource/sonar-scanner-cli': () => import('./sonar-scanner.mjs'),
}

/** State: `off`, `images` and `damaged`, the images among them that don't start. */
export default async function docker({ args, state }) {
  const { off, images = [], damaged = [] } = state.get()
  const say = text => void process.stdout.write(`${text}\n`)
  const refuse = text => {
    console.error(text)
    return 1
  }
  if (args[0] === 'compose' && args.includes('config')) {
    const { parse } = await import('yaml')
    return say(JSON.stringify(parse(readFileSync(args[args.indexOf('-f') + 1], 'utf8'))))
  }
  const scanner = args[0] === 'run' ? args.find(arg => Object.hasOwn(SCANNERS, arg)) : undefined
  const image = scanner ?? args.at(-1)
  const client = { Version: '28.2.2', Context: 'default' }
  if (off) {
    if (args[0] === 'version') say(JSON.stringify({ Client: client, Server: null }))
    return refuse('Cannot connect to the Docker daemon. Is the docker daemon running?')
  }
  switch (args.slice(0, args[0] === 'image' ? 2 : 1).join(' ')) {
    case 'version':
      if (args.at(-1) === '{{.Server.Version}}') return say('28.2.2')
      return say(
        JSON.stringify({ Client: client, Server: { Version: '28.2.2', Os: 'linux', Arch: 'amd64' } }),
      )
    case 'image inspect':
      return images.includes(image) ? say('sha256:1a2b3c') : refuse(`No such image: ${image}`)
    case 'image rm':
      state.set({ images: images.filter(each => each !== image), damaged: [] })
      return say(`Untagged: ${image}:latest`)
    case 'pull':
      say('Using default tag: latest')
      await wait(300)
      state.set({ images: [...images, image] })
      return say(`Status: Downloaded newer image for ${image}:latest`)
    case 'run':
      if (!images.includes(image)) {
        refuse(`Unable to find image '${image}:latest' locally`)
        return 125
      }
      if (damaged.includes(image)) return refuse('Error: Invalid or corrupt jarfile /app/server.jar')
      return scanner ? scan(scanner, args, state) : serveSonarQube()
    case 'rm':
      return refuse(`Error: No such container: ${image}`)
    default:
      return refuse(`docker: '${args[0]}' is not a docker command.`)
  }
}

async function scan(image, args, state) {
  const [folder, mount] = args[args.indexOf('-v') + 1].split(':')
  process.chdir(folder)
  const own = args.slice(args.indexOf(image) + 1).map(arg => arg.replace(`${mount}/`, `${folder}/`))
  const { default: run } = await SCANNERS[image]()
  return run({ args: own[0] === 'semgrep' ? own.slice(1) : own, state })
}

async function serveSonarQube() {
  // Every other command answers without it, and sooner.
  const { Server } = await import('@modelcontextprotocol/sdk/server/index.js')
  const { StdioServerTransport } = await import('@modelcontextprotocol/sdk/server/stdio.js')
  const { CallToolRequestSchema, ListToolsRequestSchema } = await import('@modelcontextprotocol/sdk/types.js')
  const { SONARQUBE_URL = '', SONARQUBE_TOKEN } = process.env
  const server = new Server(
    { name: 'sonarqube-mcp-server', version: '1.4.0' },
    { capabilities: { tools: {} } },
  )
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: TOOLS.map(name => ({ name, inputSchema: { type: 'object' } })),
  }))
  server.setRequestHandler(CallToolRequestSchema, async () => {
    const url = SONARQUBE_URL.replace('host.docker.internal', '127.0.0.1')
    const headers = { authorization: `Bearer ${SONARQUBE_TOKEN}` }
    const { status } = await fetch(`${url}/api/users/current`, { headers })
    const text = status === 200 ? '{"projects":[{"key":"shop"}]}' : 'Authentication denied'
    return { isError: status !== 200, content: [{ type: 'text', text }] }
  })
  const ended = new Promise(resolve => {
    process.stdin.on('end', resolve)
  })
  await server.connect(new StdioServerTransport())
  await ended
}
