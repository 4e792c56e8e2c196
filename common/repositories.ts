// What people, other programs and colleagues' computers may give for a repository and its branch. Git takes more than that: paths,
// and options of its own.

/** The short form of an SSH address, "git@host:owner/name". The path may also begin at the root: "git@host:/srv/shop.git" */
const SSH_WITH_USER = /^([\w.-]+@[\w.-]+):\/?(?![/:])(.+)$/
/** "host:owner/name". One letter before the colon is a disk of Windows. */
const SSH_WITHOUT_USER = /^(?!\w:)([\w.-]+):(?![/:])(.+)$/
/** Git and ssh would take such a user or host for an option of their own. */
const BEGINS_LIKE_OPTION = /^(?:\w+:\/\/)?(?:[^/@]*@)?-/
/** Line breaks and the like, and the backslashes of Windows' paths. */
const SIGN_OF_NO_ADDRESS = /[\p{Cc}\\]/u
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

/** Without a `hostname`, it is no address that git may be given. */
function readAddress(text: string) {
  const url = text
    .trim()
    .replace(/\/+$/, '')
    .replace(SSH_WITH_USER, 'ssh://$1/$2')
    .replace(SSH_WITHOUT_USER, 'ssh://$1/$2')
  const { protocol, hostname, pathname } = URL.canParse(url) ? new URL(url) : NO_ADDRESS
  const isUsable = SCHEMES.has(protocol) && !BEGINS_LIKE_OPTION.test(url) && !SIGN_OF_NO_ADDRESS.test(url)
  return { url, hostname: isUsable ? hostname : '', pathname }
}

const ON_GITHUB = /^\w[\w.-]*\/(?!\.{1,2}$)[\w.-]+$/

/** "acme/shop", or an address on some host. */
export function isRepository(text: string): boolean {
  const { hostname, pathname } = readAddress(text)
  return ON_GITHUB.test(text.trim()) || (hostname !== '' && /[^/]/.test(pathname))
}

/** What git refuses in the name of a branch, and what it would take for an option. */
const NOT_IN_BRANCH_NAMES = [
  /^[-/.]/,
  /[/.]$/,
  /^(?:@|HEAD)$/,
  /\.\.|\/\/|\/\.|@\{/,
  /\.lock(?:\/|$)/,
  /[\s~^:?*[\\\p{Cc}]/u,
]

export const isBranchName = (name: string): boolean =>
  name !== '' && !NOT_IN_BRANCH_NAMES.some(pattern => pattern.test(name))
