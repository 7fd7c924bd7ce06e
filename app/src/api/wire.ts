// Made from the server's records (desktop/wire/records.cpp) by `ninja -C build/release wire`. Do not edit.

export interface AccessGapView {
  kind: string;
  name: string;
  reason: string;
  message: string;
}

export interface AgentChatClientMsg {
  type: string;
  model?: string;
  prompt?: string;
  resume?: boolean;
  known?: boolean;
  workspace?: string;
  mode?: string;
  sessionId?: string;
  chatId?: string;
  images?: string[];
  vision?: boolean;
  think?: unknown;
  skillName?: string;
  compact?: boolean;
  keepUserTurns?: number;
  requestId?: string;
  decision?: string;
  remember?: number;
  feedback?: string;
  answers?: ToolsAnswer[];
  selected?: string;
  skipped?: boolean;
  note?: string;
}

export interface AgentChatServerMsg {
  type: string;
  message?: number;
  text?: string;
  paused?: boolean;
  heldBy?: string;
  resumeAfterIdle?: number;
  event?: AssistantEvent;
  requestId?: string;
  calls?: ApprovalCallView[];
  question?: ToolsQuestion;
  questions?: ToolsQuestion[];
  plan?: string;
  todos?: ToolsTodoItem[];
  mode?: string;
  modes?: string[];
  usage?: StoreChatUsage;
  workspace?: string;
  diagnostics?: string[];
  error?: string;
  servers?: ServerView[];
  paths?: string[];
  caption?: string;
}

export interface AgentFilesEntry {
  name: string;
  dir?: boolean;
  size?: number;
}

export interface AgentFilesResponse {
  dir: string;
  entries: AgentFilesEntry[];
  truncated: boolean;
}

export interface AgentMemoryView {
  title: string;
  content: string;
  saved: string;
}

export interface AgentSkillView {
  name: string;
  description: string;
  what?: string;
  trigger?: string;
  dir?: string;
  source?: string;
  scope?: string;
  origin: string;
  importedFrom?: string;
  kind?: string;
  enabled: boolean;
  editable: boolean;
  deletable: boolean;
  tokens: number;
  uses: number;
  usesWeek: number;
  lastUsed?: string;
}

export interface AgentTaskActionRequest {
  chatId: string;
  id: string;
  message?: string;
}

export interface AgentTaskResponse {
  task: AgentTaskView;
}

export interface AgentTaskView {
  id: string;
  kind: string;
  name?: string;
  description: string;
  agentType: string;
  status: string;
  startedAt: string;
  runningFor?: string;
  toolCalls: number;
  recent?: string[];
  report?: string;
  error?: string;
}

export interface AgentTasksResponse {
  tasks: AgentTaskView[];
}

export interface ApprovalCallView {
  toolCallId: string;
  toolName: string;
  risk: string;
  summary: string;
  warning?: string;
  message?: string;
  paths?: string[];
  network?: boolean;
  args?: Record<string, unknown>;
  suggestions?: SuggestionView[];
}

export interface AssistantEvent {
  type: string;
  runId?: string;
  chatId?: string;
  model?: string;
  status?: string;
  toolStatus?: string;
  compactionTrigger?: string;
  toolCallId?: string;
  toolName?: string;
  workingDir?: string;
  content?: string;
  thinking?: string;
  toolCalls?: SdkToolCall[];
  messages?: SdkMessage[];
  args?: Record<string, unknown>;
  tokens?: number;
  cleared?: number;
  agentType?: string;
  agentDescription?: string;
  taskId?: string;
  attempt?: number;
  contextWindow?: number;
  compactAt?: number;
  answerRoom?: number;
  screenshot?: string;
  action?: string;
  rounds?: number;
  toolCallCount?: number;
  inputTokens?: number;
  cachedTokens?: number;
  durationMs?: number;
  error?: string;
  step?: string;
  stepIndex?: number;
  stepTotal?: number;
  media?: AssistantEventMedia[];
}

export interface AssistantEventMedia {
  type: string;
  url?: string;
}

export interface AssistantSlashCommand {
  name: string;
  description: string;
  source: string;
}

export interface BorderLook {
  w: number;
  s: string;
  c?: string;
}

export interface BrowserClientMsg {
  type: string;
  tab?: string;
  follow?: string;
  panel?: BrowserViewport;
  input?: string;
  url?: string;
  mode?: string;
  text?: string;
  accept?: boolean;
  paths?: string[];
  mouse?: BrowserMouseInput;
  key?: BrowserKeyInput;
  folder?: string;
  picker?: number;
  index?: number;
  cancel?: boolean;
  background?: boolean;
}

export interface BrowserControlInfo {
  holder: string;
  explicit: boolean;
  title: string;
  reason: string;
  since?: string;
  agentUsing: boolean;
  agentWaiting: boolean;
}

export interface BrowserDestination {
  kind: string;
  url: string;
  label: string;
  detail: string;
}

export interface BrowserDialog {
  type: string;
  message: string;
  defaultPrompt: string;
}

export interface BrowserDownload {
  guid: string;
  url: string;
  name: string;
  path: string;
  state: string;
  received: number;
  total: number;
  tab: string;
  started: string;
}

export interface BrowserEngineState {
  state: string;
  version: string;
  received: number;
  total: number;
  error: string;
}

export interface BrowserErrorReply {
  message: string;
  type: string;
}

export interface BrowserFileChooser {
  multiple: boolean;
}

export interface BrowserFrameHeader {
  h: number;
  sx: number;
  sy: number;
  tab: string;
  w: number;
}

export interface BrowserKeyInput {
  type: string;
  key: string;
  code: string;
  keyCode: number;
  text: string;
  modifiers: number;
  location: number;
  repeat: boolean;
  commands: string[];
}

export interface BrowserLocationAsk {
  origin: string;
}

export interface BrowserMouseInput {
  type: string;
  x: number;
  y: number;
  button: string;
  buttons: number;
  clickCount: number;
  modifiers: number;
  deltaX: number;
  deltaY: number;
}

export interface BrowserPicker {
  id: number;
  kind: string;
  x: number;
  y: number;
  w: number;
  h: number;
  value: string;
  min: string;
  max: string;
  step: string;
  options: BrowserPickerOption[];
  selected: number;
}

export interface BrowserPickerOption {
  label: string;
  disabled: boolean;
  group: string;
}

export interface BrowserState {
  type: string;
  status: string;
  error: string;
  engine: BrowserEngineState;
  tabs: BrowserTabInfo[];
  downloads: BrowserDownload[];
  watching: string;
  follow: string;
  agentTabs: Record<string, string>;
}

export interface BrowserSuggestionsReply {
  input: string;
  items: BrowserDestination[];
  type: string;
}

export interface BrowserTabInfo {
  id: string;
  short: string;
  url: string;
  title: string;
  favicon: string;
  loading: boolean;
  canBack: boolean;
  canForward: boolean;
  owner: string;
  opener: string;
  crashed: boolean;
  dialog?: BrowserDialog;
  fileChooser?: BrowserFileChooser;
  picker?: BrowserPicker;
  device: string;
  viewport: BrowserViewport;
  control: BrowserControlInfo;
  cursor: string;
  editing: boolean;
  locationAsk?: BrowserLocationAsk;
}

export interface BrowserViewport {
  width: number;
  height: number;
  scale: number;
  mobile: boolean;
  screenWidth: number;
  screenHeight: number;
}

export interface CellLook {
  font?: string;
  size?: number;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  color?: string;
  fill?: string;
  h?: string;
  v?: string;
  wrap?: boolean;
  indent?: number;
  rotate?: number;
  top?: BorderLook;
  right?: BorderLook;
  bottom?: BorderLook;
  left?: BorderLook;
}

export interface CellView {
  c: number;
  t?: string;
  s?: number;
  k?: string;
  f?: string;
  computed?: boolean;
}

export interface ChangedFile {
  path: string;
  size: number;
  modified: string;
}

export interface ChangedFilesResponse {
  files: ChangedFile[];
}

export interface ChatGroupItem {
  id: string;
  name: string;
  createdAt: string;
  position: number;
  count?: number;
  unpinned?: number;
}

export interface ChatGroupRequest {
  name?: string;
  before?: string;
}

export interface ChatListItem {
  id: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  running: boolean;
  scheduled: boolean;
  nextRun?: string;
  pinned: boolean;
  pinnedAt?: string;
  groupId?: string;
}

export interface ChatListResponse {
  chats: ChatListItem[];
  next: string | null;
  groups: ChatGroupItem[];
}

export interface ChatMetaRequest {
  pinned?: boolean;
  groupId?: string;
  pinBefore?: string;
}

export interface ChatOverviewResponse {
  total: number;
  pinned: number;
  recents: number;
  groups: ChatGroupItem[];
  running: string[];
  waiting: string[];
  scheduled: Record<string, string>;
  stamp: string;
}

export interface ChatResponse {
  chat: StoreChat;
  workspace?: string;
  workspaceMissing?: string;
  plan?: StoreChatPlanItem[];
  usage?: StoreChatUsage;
}

export interface CloudSavingsDay {
  day: string;
  promo_savings_microcents: number;
  cache_savings_microcents: number;
  total_savings_microcents: number;
  spend_microcents: number;
  saved_pct: number;
}

export interface CloudSavingsFigures {
  promo_savings_microcents: number;
  cache_savings_microcents: number;
  total_savings_microcents: number;
  spend_microcents: number;
  saved_pct: number;
}

export interface CloudSavingsReport {
  since: string | null;
  from: string | null;
  scope?: string;
  to: string;
  totals: CloudSavingsFigures;
  lifetime: CloudSavingsFigures;
  by_day: CloudSavingsDay[];
}

export interface CloudUsageModel {
  model_slug: string;
  display_name?: string;
  requests: number;
  input_tokens: number;
  output_tokens: number;
  spend_microcents: number;
  cache_savings_microcents: number;
}

export interface CloudUsageSummary {
  signed_in: boolean;
  scope?: string;
  period?: string;
  from?: string;
  to?: string;
  spend_microcents: number;
  requests: number;
  models: CloudUsageModel[];
  savings: CloudSavingsReport | null;
  savings_status?: string;
}

export interface CommandsResponse {
  commands: AssistantSlashCommand[];
}

export interface ComputerUseRequest {
  chatId: string;
  scope?: string;
}

export interface ConvertersResponse {
  libreoffice: boolean;
  textutil: boolean;
}

export interface CreateChatRequest {
  browserSession?: string;
}

export interface CreateChatResponse {
  id: string;
}

export interface CreatedWorkspace {
  id: string;
  name: string;
}

export interface DevicesResponse {
  devices: RemoteDevice[];
}

export interface ErrorResponse {
  error: string;
}

export interface FileOpenedResponse {
  opened: boolean;
}

export interface FileRequest {
  workspace: string;
  path: string;
  dirs?: string[];
}

export interface FolderView {
  path: string;
  watching: boolean;
  files: number;
  pending?: number;
  note?: string;
}

export interface HandBackRequest {
  chatId: string;
  message?: string;
}

export interface HooksStatus {
  address: string;
  running: boolean;
  problem?: string;
}

export interface McpApproveResponse {
  approved: string;
}

export interface McpAuthorizeResponse {
  authorized: string;
  tools: number;
}

export interface McpCatalogEntry {
  id: string;
  name: string;
  description: string;
  category: string;
  auth: string;
  fields?: McpCredentialField[];
  template: McpServerConfig;
  docsUrl?: string;
  requiresNode?: boolean;
  warning?: string;
}

export interface McpCategory {
  label: string;
  terms: string;
}

export interface McpCredentialField {
  key: string;
  label: string;
  help?: string;
  secret: boolean;
  optional?: boolean;
  placeholder?: string;
}

export interface McpImportRequest {
  workspace?: string;
  config: string;
  name?: string;
  scope?: string;
}

export interface McpImportResponse {
  installed: string[];
  scope: string;
}

export interface McpInstallRequest {
  workspace?: string;
  catalogId?: string;
  name?: string;
  values?: Record<string, string>;
  transport?: string;
  command?: string;
  args?: string[];
  url?: string;
  env?: Record<string, string>;
  headers?: Record<string, string>;
  sampling?: boolean;
  scope?: string;
}

export interface McpInstallResponse {
  installed: string;
  scope: string;
}

export interface McpListResponse {
  servers: McpServerView[];
  catalog: McpCatalogEntry[];
  categories: McpCategory[];
  diagnostics: string[];
}

export interface McpRegistryResponse {
  servers: RegistryServerView[];
  nextCursor: string;
}

export interface McpRemoveResponse {
  removed: string;
}

export interface McpServerConfig {
  type?: string;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  url?: string;
  headers?: Record<string, string>;
  disabled?: boolean;
  sampling?: boolean;
  advertise?: boolean;
}

export interface McpServerRequest {
  workspace?: string;
  name?: string;
}

export interface McpServerStatus {
  name: string;
  status: string;
  tools?: number;
  toolNames?: string[];
  error?: string;
}

export interface McpServerView {
  name: string;
  scope: string;
  transport: string;
  target: string;
  disabled: boolean;
  sampling: boolean;
  advertise: boolean;
  trusted: boolean;
  needsApproval: boolean;
  hasCredentials: boolean;
  authorized?: boolean;
  catalogId?: string;
}

export interface McpStatusResponse {
  servers: McpServerStatus[];
}

export interface McpTestFailed {
  ok: boolean;
  error: string;
  unauthorized: boolean;
}

export interface McpTestPassed {
  ok: boolean;
  tools: string[];
}

export interface McpToggleRequest {
  workspace?: string;
  name?: string;
  disabled: boolean;
  sampling?: boolean;
  advertise?: boolean;
}

export interface McpToggleResponse {
  name: string;
  disabled: boolean;
}

export interface MemoriesResponse {
  memories: AgentMemoryView[];
}

export interface NamedSkill {
  name: string;
  dir?: string;
}

export interface OpenCardsResponse {
  cards: AgentChatServerMsg[];
}

export interface OrchestratorStatsModel {
  model: string;
  requests: number;
  failures: number;
  prompt_tokens: number;
  eval_tokens: number;
  tokens_per_second: number;
  mean_ttft_ms: number;
  last_used: string;
}

export interface OrchestratorStatsResponse {
  started_at: string;
  uptime_seconds: number;
  requests: number;
  failures: number;
  prompt_tokens: number;
  eval_tokens: number;
  models: OrchestratorStatsModel[];
  all_time: TelemetryUsageSummary;
}

export interface PairingResponse {
  code: string;
  expiresAt: string;
  ttlSeconds: number;
}

export interface PermissionChoice {
  id: string;
  chatId?: string;
  message?: string;
}

export interface PermissionView {
  id: string;
  name: string;
  enables: string;
  status: string;
  settingsUrl?: string;
  detail?: string;
  restartMayHelp?: boolean;
  requestable?: boolean;
  required: boolean;
  requests?: PermissionWaiter[];
}

export interface PermissionWaiter {
  chatId: string;
  reason: string;
  since: string;
}

export interface PermissionsResponse {
  allGranted: boolean;
  canRelaunch: boolean;
  error?: string;
  permissions: PermissionView[];
  platform: string;
}

export interface PreviewExternalRequest {
  url: string;
}

export interface PreviewExternalResponse {
  opened: string;
}

export interface PreviewRequest {
  workspace: string;
  path?: string;
}

export interface PreviewResponse {
  id: string;
  url: string;
  entry: string;
  workspace: string;
}

export interface PreviewStamp {
  modified: string;
  files: number;
  lacksWeb?: boolean;
}

export interface RedeemRequest {
  code: string;
  device: string;
}

export interface RedeemResponse {
  deviceId: string;
  deviceName: string;
  token: string;
}

export interface RegistryEnvVar {
  name: string;
  description?: string;
  required: boolean;
  secret: boolean;
}

export interface RegistryServerView {
  name: string;
  fullName: string;
  description: string;
  version?: string;
  transport: string;
  url?: string;
  command?: string;
  args?: string[];
  envVars?: RegistryEnvVar[];
  website?: string;
  installable: boolean;
}

export interface RemoteDevice {
  id: string;
  name: string;
  token: string;
  paired: string;
  lastSeen: string;
}

export interface RenderFailure {
  error: string;
  reason: string;
}

export interface RevokedResponse {
  revoked: number;
}

export interface ScheduleCreateRequest {
  name?: string;
  prompt?: string;
  trigger?: string;
  schedule?: string;
  context?: string;
  chatId?: string;
  model?: string;
  mode?: string;
  workspace?: string;
  watch?: string;
  connectors?: string[];
  skills?: string[];
}

export interface ScheduleList {
  schedules: ScheduleView[];
  maxActive: number;
  maxRunning: number;
  hooks: HooksStatus;
}

export interface ScheduleRun {
  id?: string;
  chatId?: string;
  startedAt: string;
  finishedAt: string;
  ok: boolean;
  stopped?: boolean;
  quit?: boolean;
  skipped?: boolean;
  note?: string;
  manual?: boolean;
  trigger?: string;
  detail?: string;
}

export interface ScheduleUpdateRequest {
  name?: string;
  prompt?: string;
  trigger?: string;
  schedule?: string;
  context?: string;
  model?: string;
  mode?: string;
  workspace?: string;
  watch?: string;
  paused?: boolean;
  chatId?: string;
  connectors?: unknown;
  skills?: unknown;
}

export interface ScheduleView {
  id: string;
  chatId: string;
  chatTitle?: string;
  name?: string;
  prompt: string;
  trigger: string;
  schedule: string;
  context: string;
  groupId?: string;
  groupName?: string;
  recurring: boolean;
  nextRun?: string;
  lastRun?: string;
  lastNote?: string;
  paused: boolean;
  done: boolean;
  running: boolean;
  queued?: boolean;
  taskBusy?: boolean;
  model: string;
  mode: string;
  workspace: string;
  webhook?: WebhookView;
  folder?: FolderView;
  connectors?: string[];
  skills?: string[];
  missing?: AccessGapView[];
  runs: ScheduleRun[];
}

export interface SdkMessage {
  role: string;
  content: string;
  thinking?: string;
  images?: string[];
  tool_calls?: SdkToolCall[];
  tool_name?: string;
  tool_call_id?: string;
}

export interface SdkServerlessModel {
  name: string;
  reasoning_mode?: string;
  available_efforts?: string[];
  default_effort?: string;
  context_length?: number;
  capabilities?: string[];
}

export interface SdkServerlessStatusResponse {
  available: boolean;
  default_model?: string;
  models?: string[];
  model_details?: SdkServerlessModel[];
  stale?: boolean;
  checked_at?: string;
  reason?: string;
  unlisted?: boolean;
  cloud?: string;
}

export interface SdkTelemetryPolicy {
  required: boolean;
  enabled: boolean;
  can_disable: boolean;
  grace_hours?: number;
  blocked?: boolean;
  blocked_reason?: string;
}

export interface SdkToolCall {
  id?: string;
  function: SdkToolCallFunction;
}

export interface SdkToolCallFunction {
  index: number;
  name: string;
  arguments: Record<string, unknown>;
}

export interface SdkUserResponse {
  id: string;
  email: string;
  name: string;
  bio?: string;
  avatarurl?: string;
  firstname?: string;
  lastname?: string;
  plan?: string;
  telemetry?: SdkTelemetryPolicy;
}

export interface ServerView {
  name: string;
  state: string;
  transport?: string;
  scope?: string;
  tools?: number;
  error?: string;
}

export interface SettingsResponse {
  settings: StoreSettings;
}

export interface SheetRowView {
  r: number;
  cells: CellView[];
}

export interface SheetView {
  name: string;
  hidden?: boolean;
  rowCount: number;
  colCount: number;
  truncated?: boolean;
  colWidths: number[];
  rowHeight: number;
  rowHeights?: Record<string, number>;
  rows: SheetRowView[] | null;
  merges?: number[][];
  frozenRows?: number;
  frozenCols?: number;
  gridlines: boolean;
  styles: CellLook[];
}

export interface ShellActionResponse {
  sent?: boolean;
  killed?: boolean;
}

export interface ShellRequest {
  chatId: string;
  id: string;
  input?: string;
}

export interface ShellTailResponse {
  output: string;
  status: string;
}

export interface ShellsResponse {
  shells: ToolsShellInfo[];
}

export interface SignOutResponse {
  error?: string;
  signedOut?: boolean;
  stoppedTasks: number;
}

export interface SignedOutResponse {
  signed_in: boolean;
}

export interface SkillCandidateView {
  name: string;
  description: string;
  status: string;
  detail: string;
  importAs: string;
}

export interface SkillCreateRequest {
  name: string;
  description: string;
  body: string;
}

export interface SkillDetailResponse {
  name: string;
  description: string;
  what: string;
  trigger: string;
  dir?: string;
  source: string;
  scope: string;
  origin: string;
  importedFrom: string;
  kind: string;
  enabled: boolean;
  editable: boolean;
  deletable: boolean;
  tokens: number;
  uses: number;
  usesWeek: number;
  lastUsed: string | null;
  recentUse: SkillUseView[] | null;
  resources: string[];
  content: string;
}

export interface SkillFailureView {
  name: string;
  error: string;
}

export interface SkillImportPreviewResponse {
  sources: SkillSourceView[];
}

export interface SkillImportRequest {
  source: string;
  names?: string[];
}

export interface SkillImportResponse {
  source: string;
  sourceDir: string;
  imported: string[];
  existing: string[];
  renamed: Record<string, string>;
  failures: SkillFailureView[];
}

export interface SkillSaveRequest {
  workspace?: string;
  name: string;
  content: string;
}

export interface SkillSourceView {
  source: string;
  sourceDir: string;
  available: boolean;
  importable: number;
  candidates: SkillCandidateView[];
}

export interface SkillToggle {
  name: string;
  enabled: boolean;
}

export interface SkillUseView {
  at: string;
  request?: string;
}

export interface SkillsResponse {
  skills: AgentSkillView[];
  diagnostics: string[];
  dir: string;
  usedThisWeek: number;
}

export interface StopRunRequest {
  chatId: string;
}

export interface StopRunResponse {
  stopped: boolean;
}

export interface StoreChat {
  id: string;
  messages: StoreMessage[] | null;
  title: string;
  created_at: string;
}

export interface StoreChatPlanItem {
  content: string;
  activeForm?: string;
  status: string;
  interrupted?: boolean;
}

export interface StoreChatRunUsage {
  model?: string;
  rounds?: number;
  toolCalls?: number;
  inputTokens?: number;
  cachedTokens?: number;
  outputTokens?: number;
  durationMs?: number;
  endedAt?: string;
}

export interface StoreChatUsage {
  model?: string;
  contextUsed?: number;
  contextWindow?: number;
  compactAt?: number;
  answerRoom?: number;
  contextCached?: number;
  measuredAt?: string;
  runs?: number;
  rounds?: number;
  toolCalls?: number;
  inputTokens?: number;
  cachedInputTokens?: number;
  outputTokens?: number;
  durationMs?: number;
  compactions?: number;
  lastCompactedAt?: string;
  lastRun?: StoreChatRunUsage;
}

export interface StoreFile {
  filename: string;
  data: string;
}

export interface StoreMessage {
  id?: number;
  role: string;
  content: string;
  thinking: string;
  stream: boolean;
  model?: string;
  attachments?: StoreFile[];
  tool_calls?: StoreToolCall[];
  tool_call?: StoreToolCall;
  tool_name?: string;
  tool_call_id?: string;
  tool_result?: unknown;
  created_at: string;
  updated_at: string;
  thinkingTimeStart?: string;
  thinkingTimeEnd?: string;
}

export interface StoreSettings {
  SelectedModel: string;
  LastHomeView: string;
  OnboardingVersion: number;
  AutoUpdateEnabled: boolean;
  CloudWorkspaceID: string;
  CloudWorkspaceName: string;
  UpdateChannel: string;
}

export interface StoreSettingsChange {
  SelectedModel?: string;
  LastHomeView?: string;
  OnboardingVersion?: number;
  AutoUpdateEnabled?: boolean;
  CloudWorkspaceID?: string;
  CloudWorkspaceName?: string;
  UpdateChannel?: string;
}

export interface StoreToolCall {
  id?: string;
  type: string;
  function: StoreToolFunction;
}

export interface StoreToolFunction {
  name: string;
  arguments: string;
  result?: unknown;
}

export interface SuggestionView {
  label: string;
  scope: string;
}

export interface TelemetryComplianceState {
  ok: boolean;
  required: boolean;
  mayDisable: boolean;
  reason?: string;
  lastReportedAt?: string;
  deadlineAt?: string;
}

export interface TelemetryLatencyBucket {
  label: string;
  count: number;
  percent: number;
}

export interface TelemetryLatencyShape {
  buckets: TelemetryLatencyBucket[];
}

export interface TelemetryUsageModel {
  model: string;
  engine?: string;
  source?: string;
  requests: number;
  failures?: number;
  prompt_tokens: number;
  eval_tokens: number;
  total_tokens: number;
  tokens_per_second: number;
  mean_ttft_ms: number;
  usage_share_pct: number;
  first_seen?: string;
  last_used?: string;
}

export interface TelemetryUsageSummary {
  total_requests: number;
  total_failures?: number;
  total_tokens: number;
  prompt_tokens: number;
  eval_tokens: number;
  mean_ttft_ms: number;
  latency: TelemetryLatencyShape;
  models: TelemetryUsageModel[];
}

export interface TerminalClosedResponse {
  closed: boolean;
}

export interface TerminalContextResponse {
  id: string;
  dir: string;
  output: string;
  lines: number;
}

export interface TerminalRequest {
  title?: string;
  dir?: string;
}

export interface TerminalResize {
  type: string;
  cols: number;
  rows: number;
}

export interface TerminalSessionView {
  id: string;
  title: string;
  dir?: string;
  started: string;
  exited: boolean;
  exitCode: number;
  seconds: number;
}

export interface TerminalSessionsResponse {
  sessions: TerminalSessionView[];
  max: number;
}

export interface ToolsAnswer {
  selected: string[];
  skipped?: boolean;
}

export interface ToolsQuestion {
  question: string;
  header?: string;
  options?: string[];
  multiSelect?: boolean;
}

export interface ToolsShellInfo {
  id: string;
  command: string;
  state: string;
  running: boolean;
  urls?: string[];
}

export interface ToolsTodoItem {
  content: string;
  activeForm?: string;
  status: string;
}

export interface TruncateRequest {
  message: number;
}

export interface TruncateResponse {
  messages: number;
}

export interface UIStateRequest {
  set: Record<string, string | null> | null;
}

export interface UIStateResponse {
  values: Record<string, string>;
}

export interface UpdateRequiredResponse {
  error: string;
  minimumVersion: string;
  updateRequired: boolean;
}

export interface UpdaterLatestRelease {
  version: string;
  notes?: string;
  publishedAt?: string;
}

export interface UpdaterProgress {
  done: number;
  total: number;
  percent: number;
}

export interface UpdaterStatus {
  currentVersion: string;
  state: string;
  latest?: UpdaterLatestRelease;
  progress?: UpdaterProgress;
  error?: string;
  checkedAt?: string;
  autoInstall: boolean;
  canInstall: boolean;
  installRequested: boolean;
  runningTasks: number;
  restartAt?: string;
  laterUntil?: string;
  releaseUrl: string;
  platform: string;
  channel: string;
  required?: WenloconfigRequirement;
}

export interface UploadResponse {
  paths: string[] | null;
}

export interface ViewFrameResponse {
  error?: string;
  frame?: string;
  height?: number;
  streaming: boolean;
  width?: number;
}

export interface WalletResponse {
  signedIn: boolean;
  balanceCents: number;
  balanceDollars: string;
  currency: string;
}

export interface WebhookView {
  url: string;
  secret: string;
  secretUrl: string;
  curl: string;
}

export interface WenloconfigRequirement {
  minimumVersion?: string;
  message: string;
}

export interface WorkbookView {
  sheets: SheetView[] | null;
  computed?: number;
  notComputed?: string[];
}

export interface WorkspaceFolderResponse {
  workspace: string;
}

export interface WorkspaceRequest {
  name: string;
  description: string;
}

export interface WorkspacesResponse {
  page: number;
  per_page: number;
  selected_workspace_id: string;
  selected_workspace_name: string;
  signed_in: boolean;
  total: number;
  workspaces: Record<string, unknown>[];
}
