import type { MessageTable } from './message-table.ts';

/** What a paired phone hears of the desktop, and the desktop of the way there. */
export const PHONE_MESSAGES: MessageTable = {
  remote_action_unclaimed: [
    '桌面端尚未接收操作。请确认 Fabrio正在运行。',
    'The desktop has not taken this up. Make sure that Fabrio is running.',
  ],
  remote_action_outcome_unknown: [
    '桌面端操作状态未知。请先在电脑端核对结果。',
    'It is not known how this ended. Look at the result on the computer first.',
  ],
  remote_action_unanswered: [
    '桌面端操作状态未知。请先核对画布和运行记录。',
    'It is not known how this ended. Look at the canvas and its runs first.',
  ],
  remote_action_record_gone: [
    '桌面端操作记录已失效，请先核对画布和运行记录。',
    'The desktop no longer knows of this. Look at the canvas and its runs first.',
  ],
  remote_action_failed: ['桌面端操作失败。', 'The desktop could not do this.'],
  remote_actions_busy: [
    '桌面端正在处理其他操作，请稍后再试。',
    'The desktop is busy with other work. Try again in a moment.',
  ],
  mobile_canvas_unreadable: ['无法读取画布', 'The canvas could not be read'],
  mobile_canvas_mismatch: ['返回的画布与所选画布不一致', 'Another canvas came than the one that was chosen'],
  mobile_canvas_not_opened: ['打开画布失败：{reason}', 'The canvas could not be opened: {reason}'],
  mobile_canvas_list_unread: ['无法读取画布列表', 'The list of canvases could not be read'],
  remote_canvas_not_opened: [
    '桌面端无法打开该画布，请确认当前工程可以保存。',
    'The desktop could not open this canvas. Make sure that its open project can be saved.',
  ],
  remote_canvas_switched: [
    '桌面端画布已切换，请重新打开工具。',
    'The desktop shows another canvas by now. Open the tool again.',
  ],
  remote_canvas_locked: ['画布编辑已锁定。', 'This canvas is locked.'],
  remote_node_missing: ['当前画布找不到该节点。', 'This card is no longer on the canvas.'],
  remote_asset_not_saved: ['该节点的资产未保存。', 'The asset of this card was not saved.'],
  remote_model_changed: ['3D 模型素材已变化。', 'The 3D model has changed.'],
  remote_tool_missing: ['当前节点没有可打开的桌面工具。', 'The desktop has no tool for this card.'],
  remote_audition_invalid: ['试听参数无效。', 'This can’t be listened to with these settings.'],
  remote_voice_invalid: ['音色录音或名称无效。', 'The recording or the name of the voice can’t be used.'],
  remote_voice_unread: [
    '音色已保存，但无法在手机端读回该音色。',
    'The voice is saved, but can’t be shown on the phone.',
  ],
  remote_effect_invalid: ['音效参数无效。', 'No sound effect can be made with these settings.'],
  remote_effect_edit_invalid: ['音效调整参数无效。', 'The sound effect can’t be changed like this.'],
  remote_candidate_invalid: ['试听音频无效。', 'This sound can’t be used.'],
  remote_sound_node_missing: ['当前画布找不到该音频节点。', 'This sound is no longer on the canvas.'],
  remote_sound_changed: ['音频素材已变化，请重新打开工具。', 'The sound has changed. Open the tool again.'],
  phone_token_invalid: [
    '远程控制会话令牌无效，请重新扫码或核对配对令牌',
    'This phone is no longer paired. Scan the code on the computer again.',
  ],
  phone_request_refused: ['该操作不属于手机遥控功能', 'This can’t be done from a phone'],
  phone_server_missing: [
    '未检测到运行中的 Fabrio桌面端或本地后端，请先启动 Fabrio',
    'Fabrio is not running. Start it on the computer first.',
  ],
  phone_upstream_failed: ['上游连接失败: {reason}', 'The computer did not answer: {reason}'],
  pairing_route_invalid: ['手机连接方式无效', 'A phone can’t be connected this way'],
  pairing_address_incomplete: [
    '请输入完整的穿透地址，包括 http:// 或 https://',
    'Enter the whole address, with http:// or https://',
  ],
  pairing_address_too_long: [
    '穿透地址只填写协议、主机和端口',
    'The address is only the protocol, the host and the port',
  ],
  pairing_address_local: [
    '该地址属于局域网，请填写皎月连的远程映射地址',
    'This address is of the local network. Enter the one under which it is reached from outside.',
  ],
  pairing_settings_invalid: ['手机连接配置格式无效', 'The settings for phones can’t be read'],
  pairing_token_not_saved: [
    '新的配对令牌无法保存，原令牌仍然有效：{reason}',
    'The new pairing could not be saved, so the old one still holds: {reason}',
  ],
  natpierce_folder_invalid: ['请选择皎月连安装目录', 'Choose the folder in which Natpierce is installed'],
  natpierce_files_missing: [
    '皎月连目录缺少或无法读取：{names}',
    'These files are missing from the Natpierce folder, or can’t be read: {names}',
  ],
  natpierce_folder_in_use: [
    '已有远程设备连接，请断开后再切换皎月连目录',
    'A phone is connected through Natpierce. Disconnect it before choosing another folder.',
  ],
  natpierce_not_windows: [
    '皎月连桌面程序需要在 Windows 上启动',
    'The Natpierce program only runs on Windows',
  ],
  natpierce_other_folder: [
    '已有其他目录的皎月连正在运行，请选择正在使用的安装目录',
    'Natpierce runs from another folder. Choose the one that is in use.',
  ],
  natpierce_signed_out: ['请先在皎月连登录', 'Sign in to Natpierce first'],
  natpierce_service_off: ['请在皎月连开启服务', 'Start the service in Natpierce'],
  natpierce_unverified: [
    '请在皎月连管理页面完成访问验证',
    'Complete the access check on the management page of Natpierce',
  ],
  natpierce_unconnected: [
    '请在皎月连确认已开启远程连接，然后重试',
    'Make sure that remote connections are on in Natpierce, then try again',
  ],
  natpierce_ended: ['皎月连已退出，请重新启动远程连接', 'Natpierce has ended. Connect again.'],
  qr_text_too_long: [
    '地址太长，无法生成二维码。请复制链接。',
    'The address is too long for a QR code. Copy the link.',
  ],
};
