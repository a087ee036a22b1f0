// Runs the command line that stands in the file beside it, such as uv.exe.command for uv.exe, as "#!" does elsewhere.
// There %PROGRAM% is its own path.
#include <windows.h>
#include <stdio.h>
#include <wchar.h>

int wmain(void) {
  static wchar_t path[32768], text[32768], command[32768];
  static char bytes[32768];
  GetModuleFileName(NULL, path, 32700);
  SetEnvironmentVariable(L"PROGRAM", path);
  // So a Python belongs to the environment around it.
  if (wcsstr(path, L"python.exe")) SetEnvironmentVariable(L"__PYVENV_LAUNCHER__", path);
  FILE *file = _wfopen(wcscat(path, L".command"), L"r");
  if (!file || !fgets(bytes, sizeof bytes, file)) return 1;
  fclose(file);
  MultiByteToWideChar(CP_UTF8, 0, bytes, -1, text, 32768);
  ExpandEnvironmentStrings(text, command, 32768);

  // As they came, since this application quotes in more than one way.
  wchar_t *arguments = GetCommandLine();
  for (BOOL isQuoted = FALSE; *arguments && (isQuoted || *arguments != L' '); arguments++) {
    if (*arguments == L'"') isQuoted = !isQuoted;
  }
  wcsncat(command, arguments, 32700 - wcslen(command));

  // What it has started ends with it, as with the launchers of Python.
  HANDLE job = CreateJobObject(NULL, NULL);
  JOBOBJECT_EXTENDED_LIMIT_INFORMATION limits = {.BasicLimitInformation.LimitFlags = JOB_OBJECT_LIMIT_KILL_ON_JOB_CLOSE};
  SetInformationJobObject(job, JobObjectExtendedLimitInformation, &limits, sizeof limits);
  AssignProcessToJobObject(job, GetCurrentProcess());

  STARTUPINFO start = {.cb = sizeof start};
  PROCESS_INFORMATION program;
  // Of some thousand programs wine doesn't start one, for no reason.
  for (int attempt = 1; !CreateProcess(NULL, command, NULL, NULL, TRUE, 0, NULL, NULL, &start, &program); attempt++) {
    if (GetLastError() != ERROR_INTERNAL_ERROR || attempt == 3) return 1;
  }
  WaitForSingleObject(program.hProcess, INFINITE);
  DWORD code = 1;
  GetExitCodeProcess(program.hProcess, &code);
  return code;
}
