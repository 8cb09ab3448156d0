/** Failures when connecting, choosing and removing models. */
export const MODEL_FAILURES = [
  ['API Key 无效', 'The API key is invalid.'],
  ['API Key 不能为空', 'Enter an API key.'],
  ['API Key 过长', 'The API key is too long.'],
  [
    '本地服务地址必须使用 HTTP 或 HTTPS，且不能包含凭据、查询参数或片段',
    'The address of a local service must use HTTP or HTTPS, without credentials, a query or a fragment.',
  ],
  [
    '本地模型服务需要鉴权，请填写有效的 API Key',
    'The local model service asks for authentication. Enter a valid API key.',
  ],
  [
    '获取模型列表失败（HTTP {{status}}），请检查兼容接口地址是否包含 /v1',
    'Could not get the list of models (HTTP {{status}}). Check that the address includes /v1.',
  ],
  ['本地模型服务未返回兼容的模型列表', 'The local model service returned no compatible list of models.'],
  [
    '无法连接本地模型服务，请确认服务已启动且地址可访问',
    'The local model service can’t be reached. Check that it is running and that its address is right.',
  ],
  ['本地模型服务未返回有效的模型列表', 'The local model service returned no valid list of models.'],
  ['模型不存在或不可删除', 'This model doesn’t exist or can’t be removed.'],
  ['自定义模型供应商不存在', 'This custom provider doesn’t exist.'],
  [
    'Provider ID 只能包含小写字母、数字、点、下划线和连字符',
    'A provider ID may hold lower-case letters, digits, dots, underscores and hyphens only.',
  ],
  ['Model ID 无效', 'The model ID is invalid.'],
  ['不支持的 Pi API 类型', 'This Pi API type isn’t supported.'],
  ['API Base URL 无效', 'The API base URL is invalid.'],
  ['API Base URL 必须使用 HTTP 或 HTTPS', 'The API base URL must use HTTP or HTTPS.'],
  ['上下文窗口必须是正整数', 'The context window must be a positive whole number.'],
  [
    '最大输出必须是正整数且不能超过上下文窗口',
    'The maximum output must be a positive whole number, not above the context window.',
  ],
  [
    '供应商 {{name}} 不支持在工作台中使用 API Key 接入',
    'The provider {{name}} can’t be connected in the workbench by an API key.',
  ],
  [
    '供应商 {{name}} 需要额外的交互式配置，请暂时使用 Pi 终端 /login',
    'The provider {{name}} needs more settings than an API key. Use /login in the Pi terminal for now.',
  ],
  ['模型供应商不能为空', 'Choose a model provider.'],
  [
    '供应商 {{name}} 使用环境变量或模型配置接入，无法在工作台中移除',
    'The provider {{name}} is connected by an environment variable or the model configuration and can’t be removed here.',
  ],
  ['供应商 {{name}} 尚未接入，请先填写 API Key', 'The provider {{name}} isn’t connected yet. Enter an API key first.'],
  [
    '模型目录刷新超时，请重试；已有模型仍可使用。',
    'Refreshing the models took too long. Try again; the known models stay usable.',
  ],
  ['未知模型供应商：{{id}}', 'Unknown model provider: {{id}}'],
  ['模型格式无效，请使用 provider/model', 'The model is not in the form provider/model.'],
  ['当前任务尚未加载模型同步功能，请重新打开任务。', 'This task can’t take over changed models yet. Open it again.'],
  ['当前任务模型同步失败', 'This task could not take over the changed models.'],
  ['当前任务未确认模型同步，请重试。', 'This task has not confirmed the changed models. Try again.'],
  [
    '模型列表已更新；当前任务正在运行，请在结束后刷新或切换模型。',
    'The list of models was updated. This task is running: refresh or switch the model once it has ended.',
  ],
  ['所选模型不可用，请选择已配置的模型。', 'Selected model is unavailable. Choose a configured model.'],
  ['模型供应商配置无效。', 'Invalid model providers'],
  ['模型供应商配置已损坏。', 'Corrupt model provider configuration'],
  ['模型定义已损坏。', 'Corrupt model definitions'],
] as const;
