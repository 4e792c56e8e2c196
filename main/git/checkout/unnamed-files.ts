// Looks at files that have changed while a command of an agent ran, and that the agent's own reports don't name. The command may
// have written them, as "npm install" does, or the user, who goes on working in the same folder.

import { lstatSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import { literally } from '../../../common/texts'
import { LOCK_FILE } from '../commands/lock-files'
import { beginningOf, isKeyFile } from './key-files'

/**
 * Who may have written a file that has changed while an agent worked:
 * - "agent": the agent, or a program that it has started.
 * - "unnamed": probably such a program. The product may need the file, so it is committed, and the approval names it.
 * - "unsure": perhaps the user. It may be private, and hardly anything is built of it: it stays out of commits until they have said.
 * - "both": the agent, and the user after it. It stays out as well.
 * - "user": the user, for certain.
 */
export type Suspect = 'agent' | 'unnamed' | 'unsure' | 'both' | 'user'

/** Called when the work is over, with all files that have changed. Gives a function that tells it of each of them. */
export type Suspects = (changed: readonly string[]) => (path: string) => Suspect

/** Lists of packages, which package managers add to. */
const PACKAGES =
  /(?:^|\/)(?:package\.json|composer\.json|Cargo\.toml|pyproject\.toml|Pipfile|Gemfile|pubspec\.yaml|go\.mod|Package\.resolved)$/

const CODE =
  /(?:^|\/)(?:(?:Docker|Make|Proc|Rake|Pod|Vagrant|Jenkins)file|CMakeLists\.txt|requirements[\w-]*\.txt|robots\.txt|\.[\w-]+(?:rc|ignore|config|attributes|version))$|\.(?:[cm]?[jt]sx?|json[c5]?|ya?ml|toml|xml|html?|css|s[ac]ss|less|svg|vue|svelte|astro|mdx|sql|prisma|graphql|gql|proto|py|pyi|ipynb|rb|erb|rake|php|twig|java|kts?|groovy|gradle|properties|scala|clj|swift|dart|go|rs|zig|c|cc|cpp|cxx|h|hh|hpp|m|mm|cs|csproj|sln|fs|fsproj|vb|razor|exs?|eex|heex|erl|hs|elm|lua|jl|r|sh|bash|zsh|ps1|bat|cmd|tf|hcl|ini|cfg|conf|snap|po|pot|webmanifest)$/i

/** What fewer products have: projects of Xcode and Visual Studio, templates, translations, shaders, build files. */
const RARER_CODE =
  /(?:^|\/)(?:(?:Docker|Caddy|just|Task)file(?:\.[\w-]+)?|BUILD|WORKSPACE|go\.work)$|\.(?:pbxproj|plist|storyboard|xib|xcconfig|xcscheme|xcworkspacedata|xcprivacy|entitlements|strings|xcstrings|arb|ftl|resx|xaml|props|targets|slnx|ejs|hbs|mustache|pug|haml|slim|liquid|njk|j2|jinja2?|tmpl|tpl|styl|coffee|glsl|vert|frag|wgsl|metal|sol|nim|cr|pl|pm|ru|gemspec|podspec|cmake|mk|bazel|bzl|nix|feature|qml|service)$/i

/** Pictures, fonts, sounds and the like. They are named in the approval, which is better than a product without its logo. */
const MEDIA =
  /\.(?:png|jpe?g|gif|webp|avif|ico|icns|ttf|otf|woff2?|eot|mp3|wav|ogg|m4a|aac|flac|mp4|webm|vtt|wasm|glb|gltf|obj|mtl|hdr|ktx2|riv|lottie|pdf)$/i

/**
 * What cameras and computers call pictures: "IMG_2041.jpg", "Screenshot 2027-01-03 at 10.12.png". Products have
 * "img-1200.webp".
 */
const PERSONAL_PICTURE =
  /(?:^|\/)(?:IMG|DSC|PXL|Screen ?[Ss]hot|Bildschirmfoto|Scan(?=[ _-]?\d))[^/]*\d{3}[^/]*$/

/** Papers that belong to a repository, by names that everybody gives them, and the example of an .env file. */
const CUSTOMARY =
  /(?:^|\/)(?:(?:LICEN[CS]E|NOTICE|COPYING|CHANGELOG)(?:[.-][\w.-]+)?|CODEOWNERS|CNAME|_headers|_redirects|favicon\.ico|\.(?:nojekyll|gitkeep|keep)|(?:gradle|mvn)w|\.env\.(?:example|sample|template))$/i

/**
 * Folders whose files are built into the product, shown by it or needed to test it, whatever they are: a website's
 * articles, a list of cities.
 */
const PRODUCTS_FOLDER =
  /(?:^|\/)(?:\.github|\.husky|bin|tests?|specs?|e2e|src|public|static|assets|content|_?posts|pages|templates|locales?|i18n|migrations|fixtures|__\w+__)\//

/** "prod-backup.sql" */
const DUMP = /(?:dump|backup)[^/]*\.sql$/i

/** Files that may have passwords and tokens in them. Code reads these from elsewhere. */
const SETTINGS =
  /(?:^|\/)\.[\w-]+rc$|\.(?:env\.\w+|json[c5]?|ya?ml|toml|xml|properties|ini|cfg|conf|tf|hcl|sh|http)$/i

/** "DB_PASSWORD=x8Kd02ma77Qp10Zs", "\"apiKey\": \"AIza…\"". A value with letters and digits is hardly an example. */
const SECRET_VALUE =
  /(?:secret|token|passw(?:or)?d|credential|api[_-]?key|access[_-]?key)\w*["']?\s*[:=]\s*["']?(?=[\w+/=.-]*\d)(?=[\w+/=.-]*[a-z])[\w+/=.-]{16}/i

/** A program writes many files at once, and people save one after another. In milliseconds. */
const AT_ONCE_MS = 250
const FEWEST_AT_ONCE = 3

/** In bytes. Written by hand or by an agent, code is shorter. */
const LONGEST_CODE = 256 * 1024
const MOST_CODE_FILES = 500

/** Tells who may have written a file. `isNamed`: a command names it that ran when the file changed. */
type SuspectFinder = (path: string, isNamed: boolean) => Suspect

/** `changed` are all files that have changed in the checkout meanwhile. */
export function suspectFinder(checkout: string, changed: readonly string[]): SuspectFinder {
  const statsOf = (path: string) => lstatSync(join(checkout, path), { throwIfNoEntry: false })
  const files = changed.map(path => ({ path, time: statsOf(path)?.mtimeMs ?? Number.NaN }))
  const atOnce = new Set(writtenAtOnce(files).flat())
  const besideProducts = new Set(writtenBesideProducts(files))

  let changedCode: string | null = null
  const isNamedInCode = (path: string) => {
    changedCode ??= changed
      .filter(other => CODE.test(other) && !LOCK_FILE.test(other))
      .slice(0, MOST_CODE_FILES)
      .map(other => beginningOf(join(checkout, other), LONGEST_CODE))
      .join('\n')
    return isNamedIn(changedCode, path)
  }

  return (path, isNamed) => {
    // The stages' own documents are looked after elsewhere.
    if (path.startsWith('.vask/') || !statsOf(path)) return 'agent'
    // An agent may have copied a key of the user, and names it then.
    if (isKeyFile(checkout, path)) return 'unsure'
    if (isNamed) return 'agent'
    if (LOCK_FILE.test(path) || PACKAGES.test(path)) return 'agent'
    if (DUMP.test(path) || PERSONAL_PICTURE.test(path)) return 'unsure'
    if (SETTINGS.test(path) && SECRET_VALUE.test(beginningOf(join(checkout, path)))) return 'unsure'
    if (isProducts(path)) return atOnce.has(path) ? 'agent' : 'unnamed'
    // Beside the product's folders lies anybody's passport, but also the picture that the new code shows.
    if (MEDIA.test(path) && isNamedInCode(path)) return 'unnamed'
    // A new project's README comes together with its code. Somebody's papers may be saved or copied together, too.
    return besideProducts.has(path) ? 'unnamed' : 'unsure'
  }
}

/** Whether the product is built of the file, or shows it. Everything else may be somebody's papers, tables and notes. */
const isProducts = (path: string): boolean =>
  [CODE, RARER_CODE, CUSTOMARY, PRODUCTS_FOLDER].some(pattern => pattern.test(path)) ||
  (path.includes('/') && MEDIA.test(path) && !path.endsWith('.pdf'))

interface WrittenFile {
  path: string
  /** In milliseconds. NaN: the file was deleted. */
  time: number
}

/** The files that were written together, in groups that may overlap. */
function writtenAtOnce(files: readonly WrittenFile[]): string[][] {
  const inTurn = files.filter(({ time }) => time >= 0).toSorted((one, other) => one.time - other.time)
  return inTurn.flatMap((first, index) => {
    const together = inTurn.slice(index, index + FEWEST_AT_ONCE)
    const isAtOnce = together.length === FEWEST_AT_ONCE && together.at(-1)!.time - first.time <= AT_ONCE_MS
    return isAtOnce ? [together.map(({ path }) => path)] : []
  })
}

/** The files that were written together with files of the product, in the same folder. Those of the product are among them. */
function writtenBesideProducts(files: readonly WrittenFile[]): string[] {
  const byFolder = new Map<string, WrittenFile[]>()
  for (const file of files) {
    const folder = dirname(file.path)
    const inFolder = byFolder.get(folder)
    if (inFolder) inFolder.push(file)
    else byFolder.set(folder, [file])
  }
  return [...byFolder.values()].flatMap(inFolder =>
    writtenAtOnce(inFolder)
      .filter(paths => paths.some(isProducts))
      .flat(),
  )
}

/**
 * Whether a command names the file: "notes.md" isn't in "old-notes.md". A loop names it in two parts, as in
 * "for page in terms privacy; do … > $page.md".
 */
export function isNamedIn(command: string, path: string): boolean {
  const name = basename(path)
  if (hasWord(command, name)) return true
  const ending = extname(name)
  const behindVariable = new RegExp(`(?:\\$\\w+|%s|[}"'])${literally(ending)}(?![\\w-])`)
  return !!ending && hasWord(command, basename(name, ending)) && behindVariable.test(command)
}

function hasWord(text: string, word: string): boolean {
  const isPartOfWord = (character: string | undefined) => /[\w-]/.test(character ?? '')
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    if (!isPartOfWord(text[at - 1]) && !isPartOfWord(text[at + word.length])) return true
  }
  return false
}
