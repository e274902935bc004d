/*
 * Describes Docker and the programs that take the same arguments, and `act`, which needs the same
 * service. A call needs the sockets found on this machine, unless it asks for the version or help.
 * A new container also needs the folders that it mounts and can write to. Both lists are made by
 * functions when a call is judged, because they depend on the file system or on the arguments.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { homeFolder, sessionFolder } from '../../../base/program/appFolders'
import { optionValues, readOptions } from '../reading/words/readOptions'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf, plainWord } from '../reading/words/ShellWord'
import { noFiles } from './FileRule'
import type { Need, Program } from './Program'

/** Every use of these sockets has full access to this machine. */
export const containerService: Need = {
  calls: /^(?!-v|--version|version|help)/,
  ...{ use: 'reads', what: 'Docker', places: containerSockets, isService: true },
}

/**
 * The image or container is the one operand before the inner command: in `docker run -w /x alpine
 * rm a`, `-w` takes `/x`, `alpine` is skipped, and `rm a` runs in the container. An option missing
 * from `valued` would have its value mistaken for the image.
 */
export const docker: Program = {
  names: 'docker podman nerdctl docker-compose',
  hasSubcommands: true,
  runs: {
    command: {
      calls: 'exec run',
      group: 'compose',
      valued: `-e -v -w -u -p -m -h -l -f --env --volume --workdir --user --publish --name --network --mount
        --entrypoint --platform --memory --cpus --env-file --file --label --hostname --add-host --gpus`,
      operands: 1,
      isElsewhere: true,
    },
  },
  changes: {
    files: noFiles,
    lasting: {
      container: `
        prune !image !builder !buildx !network
        volume rm|remove
        rm !volume !image !network
        down -v|--volumes`,
      remote: 'push',
    },
  },
  sends: { files: [[/^(?:image )?push\b/, 'docker']] },
  needs: [
    containerService,
    {
      calls: /^(?:container )?(?:run|create) /,
      ...{ use: 'reads', what: '容器可以改动的文件夹', places: mountedFolders },
    },
  ],
  caches: [{ variable: 'DOCKER_CONFIG', usual: '.docker', parts: 'buildx' }],
  prints: { only: /^(?:ps|images|logs|inspect|version)(?: |$)/ },
}

/** Runs the workflows of GitHub in containers. */
export const act: Program = { names: 'act', needs: [containerService] }

/** Returns the sockets of Docker and similar programs, which have full access to this machine. */
export function containerSockets(): string[] {
  // Checked anew at each call, since a service can start later. Without any socket, the list is
  // empty.
  return [
    ...['/run/docker.sock', '/run/podman', '/run/containerd', join(homeFolder(), '.docker/run')],
    ...['docker.sock', 'podman'].map((name) => join(sessionFolder(), name)),
  ].filter((path) => existsSync(path))
}

/** Returns the folders of this machine that a new container can change. */
function mountedFolders({ args, folders }: ShellCommand): string[] {
  const given = readOptions(args, { valued: '-v --volume --mount' })
  // `-v /data:/x` gives `/data`, while `-v /data:/x:ro` gives undefined, as does `-v cache:/x`,
  // which names a volume and not a folder.
  const paths = [
    ...optionValues(given, '-v --volume').map(({ text }) => /^([/.][^:]*):(?!.*:ro\b)/.exec(text)?.[1]),
    ...optionValues(given, '--mount').map(
      ({ text }) => /^(?!.*\b(?:ro|readonly)\b).*\b(?:source|src)=([^,]+)/.exec(text)?.[1],
    ),
  ]
  // Drops the undefined entries and resolves relative paths such as `./data` against the folders
  // of the call.
  return paths.flatMap((path) => (path ? placesOf(plainWord(path), folders) : []))
}
