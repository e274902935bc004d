/**
 * The syntax of a programming language, as needed for highlighting. The patterns are combined into one regular
 * expression.
 */
export interface Language {
  /**
   * This and the other patterns hold the source of a regular expression, compiled with the flags g
   * and m, so ^ and $ also match at line breaks. Each is wrapped in a named group, so a pattern
   * must not contain named groups of its own, and a numbered backreference would count the groups
   * before it.
   */
  comment?: string
  string?: string
  /**
   * Tried before plain words, so $this in PHP is a variable although "this" is also a keyword.
   */
  variable?: string
  /**
   * Shares its colour with comments.
   */
  meta?: string
  /** Names of properties, such as the keys of JSON. */
  attribute?: string
  /**
   * Words separated by single spaces. They are compared with whole words, so no escaping is
   * needed.
   */
  keywords?: string
  /**
   * Same format as the keywords, which are looked up first: a word in both lists counts as a
   * keyword.
   */
  literals?: string
  /**
   * Affects only the lookup of keywords and literals, not the patterns. The text is lowercased
   * before it is compared, so the lists must be in lower case: SELECT is found as "select".
   */
  ignoresCase?: boolean
}

const slashes = String.raw`//.*|/\*[^]*?(?:\*/|$)`
/**
 * The # must be at the start or follow white space or a semicolon, so $# and ${#name} in a shell
 * script don't begin a comment.
 */
const hash = String.raw`(?<![^\s;])#.*`
/**
 * A backslash takes the next character with it, so "a\"b" is one string. Line breaks are excluded,
 * so a stray quote or apostrophe can't colour the lines below it.
 */
const quoted = String.raw`"(?:[^"\\\n]|\\.)*"|'(?:[^'\\\n]|\\.)*'`
/**
 * The pattern contains backticks, so it is a normal string with doubled backslashes instead of
 * String.raw. Unlike quoted strings, it may span lines.
 */
const template = '`(?:[^`\\\\]|\\\\[^])*`'

const cLike = {
  comment: slashes,
  string: quoted,
  meta: String.raw`^\s*#\s*\w+|@\w+`,
  literals: 'true false null nullptr NULL',
}
/**
 * Replaces the meta pattern to drop directives; otherwise a private field at the start of a line,
 * such as #count, would look like one.
 */
const script = {
  ...cLike,
  string: `${quoted}|${template}`,
  meta: String.raw`@\w+`,
  literals: 'true false null undefined NaN Infinity',
}
/**
 * Includes words that are special only in some places, such as "of" and "get". The lookup sees the
 * word alone, so they are coloured wherever they occur.
 */
const ecmaScript =
  'async await break case catch class const continue debugger default delete do else export extends finally for from function get if import in instanceof let new of return set static super switch this throw try typeof var void while yield'

/**
 * Keys must be in lower case, because findLanguage lowercases the tag. Some patterns depend on
 * what surrounds a token. In JSON, "name": is an attribute because a colon follows, while a value
 * is a string. In Rust, single quotes hold one character, so the lifetime 'a doesn't open a
 * string. In SQL, a doubled quote stays inside, so 'it''s' is one string. In Ruby, the second
 * colon of A::B doesn't start a symbol.
 */
const languages: Record<string, Language> = {
  javascript: { ...script, keywords: ecmaScript },
  typescript: {
    ...script,
    keywords: `${ecmaScript} abstract any as boolean declare enum implements interface keyof namespace never number private protected public readonly satisfies string type unknown`,
  },
  python: {
    comment: hash,
    string: String.raw`[rbfu]{0,2}(?:"""[^]*?(?:"""|$)|'''[^]*?(?:'''|$)|${quoted})`,
    meta: String.raw`^\s*@[\w.]+`,
    keywords:
      'and as assert async await break case class continue def del elif else except finally for from global if import in is lambda match nonlocal not or pass raise return try while with yield',
    literals: 'True False None',
  },
  java: {
    ...cLike,
    keywords:
      'abstract assert boolean break byte case catch char class continue default do double else enum extends final finally float for if implements import instanceof int interface long native new package private protected public record return short static super switch synchronized this throw throws transient try var void volatile while',
  },
  c: {
    ...cLike,
    keywords:
      'auto bool break case catch char class const constexpr continue default delete do double else enum explicit extern float for friend if inline int long namespace new operator override private protected public register return short signed sizeof static struct switch template this throw try typedef typename union unsigned using virtual void volatile while',
  },
  csharp: {
    ...cLike,
    keywords:
      'abstract as async await base bool break byte case catch char class const continue decimal default delegate do double else enum event finally float for foreach get if in int interface internal is lock long namespace new object out override private protected public readonly record ref return sealed set static string struct switch this throw try using var virtual void while yield',
  },
  go: {
    ...cLike,
    string: `${quoted}|${template}`,
    keywords:
      'bool break byte case chan const continue default defer else error fallthrough float64 for func go goto if import int int64 interface map package range return rune select string struct switch type var',
    literals: 'true false nil iota',
  },
  rust: {
    ...cLike,
    string: String.raw`"(?:[^"\\]|\\[^])*"|'(?:[^'\\]|\\.)'`,
    meta: String.raw`#!?\[[^\]]*\]`,
    keywords:
      'as async await bool break char const continue crate dyn else enum extern f64 fn for i32 i64 if impl in let loop match mod move mut pub ref return self Self static str struct super trait type u32 u64 u8 unsafe use usize where while',
    literals: 'true false None Some Ok Err',
  },
  php: {
    comment: `${slashes}|${hash}`,
    string: quoted,
    variable: String.raw`\$\w+`,
    keywords:
      'abstract array as break case catch class const continue default do echo else elseif extends final finally fn for foreach function if implements include instanceof interface namespace new private protected public require return static switch this throw trait try use var while',
    literals: 'true false null TRUE FALSE NULL',
  },
  ruby: {
    comment: hash,
    string: quoted,
    variable: String.raw`@{1,2}\w+|(?<!:):\w+`,
    keywords:
      'alias and begin break case class def do else elsif end ensure for if in module next not or redo rescue retry return self super then undef unless until when while yield',
    literals: 'true false nil',
  },
  bash: {
    comment: hash,
    string: String.raw`"(?:[^"\\]|\\[^])*"|'[^']*'`,
    variable: String.raw`\$(?:\w+|\{[^}]*\}|[?#@*!$])`,
    keywords:
      'case do done elif else esac exit export fi for function if in local read return set shift source then until while',
    literals: 'true false',
  },
  sql: {
    comment: String.raw`--.*|/\*[^]*?(?:\*/|$)`,
    string: "'(?:[^']|'')*'",
    keywords:
      'add all alter and as asc avg between by case char check column constraint count create cross date datetime decimal default delete desc distinct drop else end exists float foreign from full group having if in index inner insert int integer into is join key left like limit max min not offset on or order outer over partition primary references right select set sum table text then timestamp union unique update using values varchar view when where with',
    literals: 'true false null',
    ignoresCase: true,
  },
  json: { string: quoted, attribute: String.raw`"(?:[^"\\\n]|\\.)*"(?=\s*:)`, literals: 'true false null' },
  yaml: {
    comment: hash,
    string: quoted,
    attribute: String.raw`^[ \t-]*[\w./-]+(?=:(?:\s|$))`,
    literals: 'true false null yes no',
  },
  css: {
    comment: String.raw`/\*[^]*?(?:\*/|$)`,
    string: quoted,
    attribute: String.raw`[\w-]+(?=\s*:\s)|[.#][a-zA-Z][\w-]*(?=[^;}]*\{)`,
    meta: String.raw`@[\w-]+`,
  },
  html: {
    comment: '<!--[^]*?(?:-->|$)',
    string: String.raw`"[^"]*"(?=[^<]*>)`,
    attribute: String.raw`(?<=\s)[\w:@.-]+(?==")`,
    variable: String.raw`(?<=</?)[\w:-]+`,
  },
}

/**
 * Values must be keys of the languages above, since an alias is resolved only once and can't point
 * to another alias. Keys must be in lower case.
 */
const aliases: Record<string, string> = {
  js: 'javascript',
  jsx: 'javascript',
  mjs: 'javascript',
  ts: 'typescript',
  tsx: 'typescript',
  py: 'python',
  rb: 'ruby',
  sh: 'bash',
  zsh: 'bash',
  shell: 'bash',
  yml: 'yaml',
  xml: 'html',
  vue: 'html',
  svg: 'html',
  scss: 'css',
  less: 'css',
  cpp: 'c',
  'c++': 'c',
  h: 'c',
  cs: 'csharp',
  'c#': 'csharp',
  golang: 'go',
  rs: 'rust',
  kotlin: 'java',
  mysql: 'sql',
  postgresql: 'sql',
}

/**
 * Resolves TSX to tsx and then to typescript. An unknown or empty tag gives undefined, and the
 * code then stays uncoloured. The tag isn't trimmed.
 */
export function findLanguage(tag: string): Language | undefined {
  const name = tag.toLowerCase()
  // A plain index would also find members inherited from Object.prototype, for example with the
  // tag "constructor".
  const known = Object.hasOwn(aliases, name) ? aliases[name]! : name
  // The same check is needed again, because a name that isn't an alias arrives here unchanged.
  return Object.hasOwn(languages, known) ? languages[known] : undefined
}
