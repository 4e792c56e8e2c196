// Knows the files that support never sees, whatever the user has allowed. Their names tell that they hold keys or passwords.

/** Folders that are never entered. */
const BLOCKED_DIRS = ['.git', '.ssh', '.aws', '.azure', '.kube']
/** File names that hold credentials. */
const EXACT = ['.npmrc', '.pypirc', '.netrc', '.htpasswd', '.pgpass', '.envrc', '.git-credentials']
const EXTENSIONS = ['.pem', '.key', '.p12', '.pfx', '.p8', '.jks', '.keystore', '.ppk', '.tfvars']
const KEY_PREFIXES = ['id_rsa', 'id_dsa', 'id_ecdsa', 'id_ed25519', '.yarnrc']
/** Endings of environment files that are only examples, so that they may be shown: ".env.example". */
const ENV_TEMPLATES = ['.example', '.sample', '.template']

export const BLOCKED_NOTE =
  'Never shared: .git, .env files (templates like .env.example are readable), keys and certificates, SSH/cloud/Docker/Kubernetes credentials, package-registry tokens, Terraform state, and any file holding a private key block.'

/**
 * The same files for git's commands, so that its output doesn't have them. Git can't make an exception from an exclusion, so examples
 * of environment files are missing there as well.
 */
export const EXCLUDE_PATHSPECS: readonly string[] = [
  '.git',
  '.git/**',
  '.ssh/**',
  '.aws/**',
  '.azure/**',
  '.kube/**',
  '.env',
  '.env.*',
  '*.env',
  '.envrc',
  '*.pem',
  '*.key',
  '*.p12',
  '*.pfx',
  '*.p8',
  '*.jks',
  '*.keystore',
  '*.ppk',
  'id_rsa*',
  'id_dsa*',
  'id_ecdsa*',
  'id_ed25519*',
  '.npmrc',
  '.yarnrc*',
  '.pypirc',
  '.netrc',
  '.git-credentials',
  '.docker/config.json',
  '*kubeconfig*',
  '*service-account*.json',
  '*-firebase-adminsdk-*.json',
  'client_secret*.json',
  '*.tfstate*',
  '*.tfvars',
  '.htpasswd',
  '.pgpass',
].map(glob => `:(exclude,icase,glob)**/${glob}`)

/**
 * The form of a name that the rules are compared with. For a file system, names can be the same although they are written differently:
 * with capitals, with invisible characters, or on Windows with dots and blanks at the end.
 */
function comparableName(segment: string): string {
  const name = segment
    .normalize('NFKC')
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    .toUpperCase()
    .toLowerCase()
  return name.replace(/[. ]+$/, '') || name
}

export const segmentsOf = (path: string): string[] =>
  path
    .replaceAll('\\', '/')
    .split('/')
    .filter(segment => segment && segment !== '.')
    .map(comparableName)

/** Why the file is never shared, in a few words: "environment file". Null when it may be shared. */
export function blockedReason(path: string): string | null {
  const segments = segmentsOf(path)
  const base = segments.at(-1)
  if (!base) return null
  const folder = segments.slice(0, -1).find(segment => BLOCKED_DIRS.includes(segment))
  if (folder) return `inside ${folder}/`
  return RULES.find(([applies]) => applies(base, segments.at(-2)))?.[1](base) ?? null
}

/** `base` is the file's name, `folder` that of the folder around it. */
type Rule = [applies: (base: string, folder?: string) => boolean, reason: (base: string) => string]

const RULES: Rule[] = [
  [base => BLOCKED_DIRS.includes(base), base => `${base} is never shared`],
  [(base, folder) => folder === '.docker' && base === 'config.json', () => 'Docker credentials'],
  [base => EXACT.includes(base), base => `${base} holds credentials`],
  [isEnvironment, () => 'environment file'],
  [base => EXTENSIONS.some(end => base.endsWith(end)), () => 'key or secrets file'],
  [base => KEY_PREFIXES.some(start => base.startsWith(start)), () => 'key or credentials file'],
  [base => base.includes('kubeconfig'), () => 'Kubernetes credentials'],
  [isCloudKey, () => 'cloud credentials'],
  [base => base.includes('.tfstate'), () => 'Terraform state'],
]

function isEnvironment(base: string): boolean {
  const hasEnvironmentName = base === '.env' || base.startsWith('.env.') || base.endsWith('.env')
  return hasEnvironmentName && !ENV_TEMPLATES.some(end => base.endsWith(end))
}

function isCloudKey(base: string): boolean {
  if (!base.endsWith('.json')) return false
  return (
    base.startsWith('client_secret') ||
    base.includes('service-account') ||
    base.includes('-firebase-adminsdk-')
  )
}
