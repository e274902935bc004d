/**
 * The shell commands that are equivalent to function calls in program code. "$1" and "$2" stand for the arguments,
 * "$@" for all of them.
 */
const calls: Record<string, string> = {
  // Deleting
  'rm rmSync rmdirSync rmtree rm_rf rm_r remove_tree rimraf rimrafSync emptyDir emptyDirSync remove_dir_all':
    'rm -r $1',
  'File.delete File.unlink unlink unlinkSync remove removeSync removedirs rmdir rm_f delete_file send2trash':
    'rm $@',
  // Writing
  'writeFile writeFileSync appendFile appendFileSync createWriteStream outputFile outputFileSync writeJson writeJsonSync':
    'tee $1',
  'truncate truncateSync file_put_contents ensureFile save savefig to_csv to_excel to_json imwrite': 'tee $1',
  'mkdir mkdirSync makedirs mkdirp mkpath make_path ensureDir ensureDirSync': 'mkdir $1',
  'copyFile copyFileSync cpSync copytree copyfile copy2 copy copySync cp cp_r': 'cp $1 $2',
  'renameSync rename move moveSync os.replace mv': 'mv $1 $2',
  'symlink symlinkSync': 'ln -s $1 $2',
  'link linkSync': 'ln $1 $2',
  'chmod chmodSync chown chownSync lchown utimes utimesSync': 'chmod + $1',
  chdir: 'cd $1',
  // Running
  'exec execSync system getoutput getstatusoutput shell_exec passthru': 'sh -c $1',
  'execv execve execvp execvpe posix_spawn posix_spawnp': '$2',
  'execFile execFileSync spawn spawnSync run call check_call check_output Popen popen execa': '$@',
}

/** The equivalent commands for methods of path objects. "$0" stands for the path. */
const pathCalls: Record<string, string> = {
  'unlink rmdir': 'rm $0',
  'write_text write_bytes touch': 'tee $0',
  mkdir: 'mkdir $0',
  'rename replace': 'mv $0 $1',
  'symlink_to hardlink_to': 'ln -s $1 $0',
  chmod: 'chmod + $0',
}

function byName(table: Record<string, string>): ReadonlyMap<string, string[]> {
  return new Map(
    Object.entries(table).flatMap(([names, line]) =>
      names.split(' ').map((name) => [name, line.split(' ')] as const),
    ),
  )
}

/**
 * Names that are also methods of lists, elements and other objects. They only count if they are called on a module.
 */
export const sharedNames: ReadonlySet<string> = new Set(
  'remove copy move rename link run call exec truncate system open'.split(' '),
)
export const modules =
  /^(?:os|fs\w*|promises|shutil|io|subprocess|sp|child_process|childProcess|cp|Deno|Bun|FileUtils|File|Dir|path|Path)$/

export const codeCalls = byName(calls)
export const codePathCalls = byName(pathCalls)
