/*
 * The functions of Windows that the application calls, with their real names, arguments and structures, over a small made-up
 * machine: two display adapters, three windows and one shortcut. It tells whether the calls are declared as Windows has them.
 */
#include <stdint.h>
#include <string.h>

typedef uint16_t WCHAR;

static void put(WCHAR *to, const char *text) { while ((*to++ = (WCHAR)(unsigned char)*text++)); }
static int same(const WCHAR *one, const char *other) { while (*one && *one == (unsigned char)*other) one++, other++; return *one == (unsigned char)*other; }

/* ole32, dxgi */

typedef struct { void **methods; int number; } Object;
typedef struct {
  WCHAR description[128];
  uint32_t vendorId, deviceId, subSystemId, revision;
  size_t dedicatedVideoMemory, dedicatedSystemMemory, sharedSystemMemory;
  struct { uint32_t low; int32_t high; } luid;
  uint32_t flags;
} AdapterDescription;

int32_t heldObjects = 0;

static uint32_t Release(Object *object) { heldObjects--; return 0; }
static int32_t GetDesc1(Object *adapter, AdapterDescription *answer) {
  memset(answer, 0, sizeof *answer);
  put(answer->description, adapter->number == 1 ? "Quorvin Q200" : "Built in");
  answer->vendorId = adapter->number == 1 ? 0x10de : 0x1234;
  answer->dedicatedVideoMemory = (size_t)(adapter->number == 1 ? 12288 : 128) << 20;
  answer->sharedSystemMemory = (size_t)16384 << 20;
  answer->luid.low = adapter->number;
  answer->luid.high = -1;
  return 0;
}
static void *adapterMethods[11] = { [2] = Release, [10] = GetDesc1 };
static Object adapters[2] = { { adapterMethods, 1 }, { adapterMethods, 2 } };
static int32_t EnumAdapters1(Object *factory, uint32_t index, Object **answer) {
  if (index > 1) return (int32_t)0x887a0002;
  heldObjects++;
  *answer = &adapters[index];
  return 0;
}
static void *factoryMethods[14] = { [2] = Release, [12] = EnumAdapters1 };
static Object factory = { factoryMethods, 0 };

int32_t CoInitializeEx(void *reserved, uint32_t mode) { return reserved || mode ? -1 : 0; }
int32_t CreateDXGIFactory1(const uint8_t *id, Object **answer) {
  static const uint8_t factoryId[16] = { 0x78, 0xae, 0x0a, 0x77, 0x6f, 0xf2, 0xba, 0x4d, 0xa8, 0x29, 0x25, 0x3c, 0x83, 0xd1, 0xb3, 0x87 };
  if (memcmp(id, factoryId, 16)) return (int32_t)0x80004002;
  heldObjects++;
  *answer = &factory;
  return 0;
}

/* shell32 */

int32_t SHGetFolderPathW(void *window, int32_t folder, void *token, uint32_t flags, WCHAR *path) {
  if (window || folder != 5 || token || flags) return (int32_t)0x80070057;
  put(path, "D:\\OneDrive\\Documents");
  return 0;
}

/* pdh */

typedef struct { WCHAR *name; uint32_t status; double value; } CounterItem;
static const char *paths[3] = {
  "\\GPU Adapter Memory(*)\\Dedicated Usage", "\\GPU Adapter Memory(*)\\Shared Usage", "\\GPU Engine(*)\\Utilization Percentage",
};
static const char *instances[3] = {
  "luid_0xFFFFFFFF_0x00000001_phys_0", "luid_0xFFFFFFFF_0x00000001_phys_0", "pid_7_luid_0xFFFFFFFF_0x00000001_phys_0_eng_0_engtype_3D",
};
static const double values[3] = { 100.0 * (1 << 20), 50.0 * (1 << 20), 30.5 };
static int query;

int32_t PdhOpenQueryW(const WCHAR *source, uintptr_t userData, void **answer) { *answer = &query; return source || userData; }
int32_t PdhAddEnglishCounterW(void *from, const WCHAR *path, uintptr_t userData, void **answer) {
  for (int index = 0; index < 3; index++) if (same(path, paths[index])) return *answer = (void *)&paths[index], from != &query;
  return -1;
}
int32_t PdhCollectQueryData(void *from) { return from != &query; }
int32_t PdhCloseQuery(void *from) { return from != &query; }
int32_t PdhGetFormattedCounterArrayW(void *counter, uint32_t format, uint32_t *size, uint32_t *count, CounterItem *items) {
  uint32_t needed = sizeof(CounterItem) + 2 * 64;
  if (format != 0x8200) return -1;
  if (*size < needed) return *size = needed, (int32_t)0x800007d2;
  int index = (const char **)counter - paths;
  items->name = (WCHAR *)(items + 1);
  put(items->name, instances[index]);
  items->status = 0;
  items->value = values[index];
  *count = 1;
  return 0;
}

/* user32, dwmapi, gdi32: window 1 is shown, 2 sleeps in the background, 3 is minimised */

static const char *titles[4] = { "", "Map", "Asleep", "Small" };
static intptr_t printed, selected;
/* The display shows everything twice as large, which only a thread that asks for real pixels sees. */
static int scale = 2;

void *SetThreadDpiAwarenessContext(intptr_t context) { scale = context == -3 ? 1 : 2; return (void *)-1; }

int32_t EnumWindows(int32_t (*visit)(void *, intptr_t), intptr_t data) {
  for (intptr_t window = 1; window <= 3; window++) if (!visit((void *)window, data)) return 0;
  return 1;
}
int32_t IsWindowVisible(void *window) { return 1; }
int32_t IsIconic(void *window) { return (intptr_t)window == 3; }
int32_t DwmGetWindowAttribute(void *window, uint32_t attribute, uint32_t *answer, uint32_t size) {
  if (attribute == 14 && size == 4) *answer = (intptr_t)window == 2 ? 2 : 0;
  return 0;
}
int32_t GetWindowTextW(void *window, WCHAR *text, int32_t room) { put(text, titles[(intptr_t)window]); return strlen(titles[(intptr_t)window]); }
int32_t GetClassNameW(void *window, WCHAR *text, int32_t room) { put(text, "Notepad"); return 7; }
int32_t GetWindowRect(void *window, int32_t *edges) {
  if ((intptr_t)window > 3) return 0;
  edges[0] = -10 / scale, edges[1] = 20 / scale, edges[2] = 30 / scale, edges[3] = 40 / scale;
  return 1;
}
int32_t GetSystemMetrics(int32_t which) { return (which == 0 ? 1920 : 1080) / scale; }
void *GetDC(void *window) { heldObjects++; return (void *)100; }
int32_t ReleaseDC(void *window, void *context) { heldObjects--; return 1; }
void *CreateCompatibleDC(void *context) { heldObjects++; return (void *)101; }
void *CreateCompatibleBitmap(void *context, int32_t width, int32_t height) { heldObjects++; return (void *)102; }
void *SelectObject(void *context, void *object) { void *before = (void *)(selected ? selected : 103); selected = (intptr_t)object; return before; }
int32_t PrintWindow(void *window, void *context, uint32_t flags) { printed = flags == 2 && selected == 102 ? (intptr_t)window : 0; return 1; }
int32_t GetDIBits(void *context, void *bitmap, uint32_t first, uint32_t count, uint8_t *pixels, const int32_t *header, uint32_t usage) {
  if (selected == 102 || header[0] != 40 || header[1] != 40 || header[2] != -20 || header[3] != (32 << 16 | 1)) return 0;
  for (uint32_t pixel = 0; pixel < 40 * count; pixel++) pixels[pixel * 4] = 0xff, pixels[pixel * 4 + 1] = 0x40, pixels[pixel * 4 + 2] = (uint8_t)printed;
  return count;
}
int32_t DeleteObject(void *object) { heldObjects--; return 1; }
int32_t DeleteDC(void *context) { heldObjects--; return 1; }

/* user32: Alt+Shift+C is free, and pressed once as soon as it is taken */

typedef struct { void *window; uint32_t message; uintptr_t id; intptr_t keys; uint32_t time; int32_t x, y; } Message;
static int shortcut, presses;

int32_t RegisterHotKey(void *window, int32_t id, uint32_t modifiers, uint32_t key) {
  if (window || shortcut || modifiers != (0x4000 | 1 | 4) || key != 'C') return 0;
  shortcut = id;
  presses = 1;
  return 1;
}
int32_t UnregisterHotKey(void *window, int32_t id) { if (shortcut == id) shortcut = 0; return 1; }
int32_t PeekMessageW(Message *answer, void *window, uint32_t first, uint32_t last, uint32_t remove) {
  if (!presses || first != 0x312 || last != 0x312 || !remove) return 0;
  presses--;
  answer->message = 0x312;
  answer->id = shortcut;
  return 1;
}
