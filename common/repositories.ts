// What people, other programs and colleagues' computers may give for a repository and its branch. Git takes more than that: paths,
// and options of its own.

/** One letter before the colon is a disk of Windows. Behind a user's name, the path may begin at the root: "git@host:/srv/shop.git" */
const SCP_FORM = /^(?!\w:)((?:[\w.-]+@)?)([\w.-]+):(?:(?<=@[\w.-]+:)\/)?(?![/:])(.+)$/
/** A user or a host that begins like an option, a line break or the like, or a backslash, as paths of Windows have. */
const UNSAFE = /^(?:\w+:\/\/)?(?:[^/@]*@)?-|[\p{Cc}\\]/u
const SCHEMES: ReadonlySet<string> = new Set(['http:', 'https:', 'ssh:', 'git:'])
const NO_ADDRESS = { protocol: '', hostname: '', pathname: '' }
const GIT_END = /\.git$/i

interface ParsedGitUrl {
  /** What is stored. */
  url: string
  /** The last two pieces of the address, "owner/repository". */
  name: string
}

export function parseGitUrl(text: string): ParsedGitUrl | null {
  const { url, hostname, pathname } = readAddress(text)
  const pieces = pathname.replace(GIT_END, '').split('/').filter(Boolean)
  return !hostname || pieces.length < 2 ? null : { url, name: pieces.slice(-2).join('/') }
}

function readAddress(text: string) {
  const url = text
    .trim()
    .replace(/\/+$/, '')
    .replace(SCP_FORM, (_, user, host, path) => `ssh://${user}${host}/${path}`)
  const { protocol, hostname, pathname } = URL.canParse(url) ? new URL(url) : NO_ADDRESS
  return { url, hostname: SCHEMES.has(protocol) && !UNSAFE.test(url) ? hostname : '', pathname }
}

const ON_GITHUB = /^\w[\w.-]*\/(?!\.{1,2}$)[\w.-]+$/

/** "acme/shop", or an address on some host. */
export function isRepository(text: string): boolean {
  const { hostname, pathname } = readAddress(text)
  return ON_GITHUB.test(text.trim()) || (hostname !== '' && /[^/]/.test(pathname))
}

/** What git refuses to make a branch of, and what it would take for an option. */
const NO_BRANCH = /^[-/]|^(?:@|HEAD)$|\.\.|@\{|\/\/|\/\.|^\.|\.lock(\/|$)|[/.]$|[\s~^:?*[\\\p{Cc}]/u

export const isBranchName = (name: string): boolean => name !== '' && !NO_BRANCH.test(name)

/** A commit that is in a branch because of a person, and not because of the application or an agent. */
export interface OwnCommit {
  sha: string
  subject: string
  /** A stage has made the commit, but a person has merged it before anybody had approved it. */
  isDraft?: boolean
  /**
   * The application has made the commit, with these files: they changed while a command of an agent ran, and the agent doesn't name
   * them. Somebody may have saved them in that moment.
   */
  files?: string[]
}

/** A file that the user has changed and not committed. */
export interface UsersFile {
  path: string
  /** Whether it belongs to the product, as the user has said, or else as far as anybody can tell. */
  belongs: boolean
  /** Whether an approval has to ask for it. The others stay as they are without a question: out of the product, unless it `belongs`. */
  asks: boolean
}
