// Docker's command line, for tests that need what a real engine would have to download first: the MCP server of
// SonarQube and the scanners. It keeps a list of images, which can be pulled, inspected and removed. A container of one
// of them is a program of this machine: our stand-in for what is in the image. It also reads compose files, for
// machines without Compose. It builds nothing, and has no networks, volumes or containers that stay: for those, tests
// have a real engine (`test/deploy-host`).

import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

const VERSION = '28.2.2'

/** What `docker` ends with when a container couldn't even be started. */
const NOT_STARTED = 125

const SONARQUBE_TOOLS = ['search_my_sonarqube_projects', 'get_project_quality_gate_status']

/** What runs for each image of a scanner. Whoever asks for another image gets the MCP server of SonarQube. */
const SCANNERS = {
  'semgrep/semgrep': () => import('./semgrep.mjs'),
  'sonarsource/sonar-scanner-cli': () => import('./sonar-scanner.mjs'),
}

/**
 * State: `off` (the engine isn't running), `images` (those that are there), `damaged` (those among them that don't
 * start).
 */
export default async function docker({ args, state }) {
  const { off, images = [], damaged = [] } = state.get()
  if (args[0] === 'compose' && args.includes('config')) return printComposeFile(args[args.indexOf('-f') + 1])
  if (off) {
    if (args[0] === 'version') printVersions(null)
    return refuse('Cannot connect to the Docker daemon. Is the docker daemon running?')
  }

  const scanner = args[0] === 'run' ? args.find(arg => Object.hasOwn(SCANNERS, arg)) : undefined
  const image = scanner ?? args.at(-1)
  const command = args.slice(0, args[0] === 'image' ? 2 : 1).join(' ')
  switch (command) {
    case 'version':
      if (args.at(-1) === '{{.Server.Version}}') return print(VERSION)
      return printVersions({ Version: VERSION, Os: 'linux', Arch: 'amd64' })

    case 'image inspect':
      return images.includes(image) ? print('sha256:1a2b3c') : refuse(`No such image: ${image}`)

    case 'image rm':
      state.set({ images: images.filter(each => each !== image), damaged: [] })
      return print(`Untagged: ${image}:latest`)

    case 'pull':
      print('Using default tag: latest')
      await wait(300)
      state.set({ images: [...images, image] })
      return print(`Status: Downloaded newer image for ${image}:latest`)

    case 'run':
      if (!images.includes(image)) {
        refuse(`Unable to find image '${image}:latest' locally`)
        return NOT_STARTED
      }
      if (damaged.includes(image)) return refuse('Error: Invalid or corrupt jarfile /app/server.jar')
      return scanner ? scan(scanner, args, state) : serveSonarQube()

    case 'rm':
      return refuse(`Error: No such container: ${image}`)

    default:
      return refuse(`docker: '${args[0]}' is not a docker command.`)
  }
}

const print = text => void process.stdout.write(`${text}\n`)

/** Answers the exit code. */
function refuse(text) {
  console.error(text)
  return 1
}

/** `server` is null when the engine isn't running. */
const printVersions = server =>
  print(JSON.stringify({ Client: { Version: VERSION, Context: 'default' }, Server: server }))

/** The real one also fills in variables and defaults. */
async function printComposeFile(file) {
  const { parse } = await import('yaml')
  print(JSON.stringify(parse(readFileSync(file, 'utf8'))))
}

/**
 * The scanner works on a folder of this machine (`-v folder:mount`), which its arguments call by its name in the
 * container.
 */
async function scan(image, args, state) {
  const [folder, mount] = args[args.indexOf('-v') + 1].split(':')
  process.chdir(folder)
  const command = args.slice(args.indexOf(image) + 1).map(arg => arg.replace(`${mount}/`, `${folder}/`))
  const { default: run } = await SCANNERS[image]()
  // The image of Semgrep is told the program's name, the other one isn't.
  return run({ args: command[0] === 'semgrep' ? command.slice(1) : command, state })
}

/** Every tool gives the same answer: it only tries whether the SonarQube in the environment takes the token. */
async function serveSonarQube() {
  // Loaded only here: the other commands answer sooner without it.
  const { Server } = await import('@modelcontextprotocol/sdk/server/index.js')
  const { StdioServerTransport } = await import('@modelcontextprotocol/sdk/server/stdio.js')
  const { CallToolRequestSchema, ListToolsRequestSchema } = await import('@modelcontextprotocol/sdk/types.js')
  const { SONARQUBE_URL = '', SONARQUBE_TOKEN } = process.env

  const server = new Server(
    { name: 'sonarqube-mcp-server', version: '1.4.0' },
    { capabilities: { tools: {} } },
  )
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: SONARQUBE_TOOLS.map(name => ({ name, inputSchema: { type: 'object' } })),
  }))
  server.setRequestHandler(CallToolRequestSchema, async () => {
    // This is how containers call the machine that they run on.
    const url = SONARQUBE_URL.replace('host.docker.internal', '127.0.0.1')
    const headers = { authorization: `Bearer ${SONARQUBE_TOKEN}` }
    const { status } = await fetch(`${url}/api/users/current`, { headers })
    const text = status === 200 ? '{"projects":[{"key":"shop"}]}' : 'Authentication denied'
    return { isError: status !== 200, content: [{ type: 'text', text }] }
  })

  const inputEnded = new Promise(resolve => {
    process.stdin.on('end', resolve)
  })
  await server.connect(new StdioServerTransport())
  await inputEnded
}
