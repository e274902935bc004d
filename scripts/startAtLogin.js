// Run by wscript.exe at login, with the path of Node: starts the program without a console window, whose closing would
// end it. If an update has moved Node, the one on the search path is used.
var files = new ActiveXObject('Scripting.FileSystemObject')
var node = files.FileExists(WScript.Arguments(0)) ? WScript.Arguments(0) : 'node.exe'
var start = files.BuildPath(files.GetParentFolderName(WScript.ScriptFullName), 'start.js')
new ActiveXObject('WScript.Shell').Run('"' + node + '" "' + start + '" --minimised', 0)
