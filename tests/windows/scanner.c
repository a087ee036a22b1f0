// Stands where a virus scanner would: holds each new program for a second, in which nobody can change, rename or delete it.
// Its arguments are the folders that it watches. Of their subfolders wine tells only what lies in new ones.
#include <windows.h>
#include <wchar.h>

#define LONGEST_PATH 32768

static DWORD WINAPI hold(void *path) {
  HANDLE program;
  // Whoever writes it comes to the end first.
  for (int attempt = 0; attempt < 1000; attempt++) {
    program = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, NULL, OPEN_EXISTING, 0, NULL);
    if (program != INVALID_HANDLE_VALUE || GetLastError() != ERROR_SHARING_VIOLATION) break;
    Sleep(10);
  }
  if (program != INVALID_HANDLE_VALUE) {
    Sleep(1000);
    CloseHandle(program);
  }
  free(path);
  return 0;
}

static void inspect(const wchar_t *folder, const FILE_NOTIFY_INFORMATION *change) {
  if (change->Action != FILE_ACTION_ADDED && change->Action != FILE_ACTION_RENAMED_NEW_NAME) return;
  wchar_t *path = calloc(LONGEST_PATH, sizeof *path);
  _snwprintf(path, LONGEST_PATH - 1, L"%ls\\%.*ls", folder, (int)(change->FileNameLength / 2), change->FileName);
  if (wcsstr(path, L".exe") || wcsstr(path, L".dll") || wcsstr(path, L".pyd")) {
    CloseHandle(CreateThread(NULL, 0, hold, path, 0, NULL));
  } else {
    free(path);
  }
}

static DWORD WINAPI watch(void *folder) {
  const DWORD sharing = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  HANDLE directory =
      CreateFile(folder, FILE_LIST_DIRECTORY, sharing, NULL, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, NULL);
  char *changes = malloc(65536);
  DWORD length;
  while (ReadDirectoryChangesW(directory, changes, 65536, TRUE, FILE_NOTIFY_CHANGE_FILE_NAME, &length, NULL, NULL)) {
    if (length == 0) continue;
    const FILE_NOTIFY_INFORMATION *change = (void *)changes;
    inspect(folder, change);
    while (change->NextEntryOffset) {
      change = (void *)((char *)change + change->NextEntryOffset);
      inspect(folder, change);
    }
  }
  return 0;
}

int wmain(int count, wchar_t **folders) {
  for (int i = 2; i < count; i++) CloseHandle(CreateThread(NULL, 0, watch, folders[i], 0, NULL));
  return count > 1 ? watch(folders[1]) : 1;
}
