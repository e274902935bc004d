// Exits with a message if Node is too old. This file must only use syntax that old versions can parse.
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(
    `Quorvel 需要 Node.js 20.19 或更高版本，这里是 ${process.versions.node}。请从 https://nodejs.org 安装新版本后再试。`,
  )
  process.exit(1)
}
