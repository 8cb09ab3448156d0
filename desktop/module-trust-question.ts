import type { ModuleTrustRequest } from '../contracts/module-trust.ts';
import type { NativeText } from './native-text.ts';
import type { Question } from './platform/platform.ts';

/** The question that a user answers before a module's code runs with their rights. */
export function moduleTrustQuestion(request: ModuleTrustRequest, text: NativeText): Question {
  const list = (entries: string[]) => entries.join(', ') || text('无', 'none');
  const [name, id, version, source, entries, dependencies] = [
    request.name,
    request.id,
    request.version,
    request.packageRoot,
    list(request.entrypoints),
    list(request.dependencies),
  ].map(inOneLine);
  return {
    title: text('信任模块代码', 'Trust module code'),
    message: `${name} (${id}@${version})`,
    detail: text(
      `来源：${source}
入口：${entries}
依赖：${dependencies}

此模块及其脚本、程序将以您的本机权限运行，可访问文件和网络。具体访问需求未经平台验证；这不是沙箱。仅信任您了解来源的代码。接受后允许此版本的安装、启用、样例测试和后续执行；代码可在该版本目录内编辑，新增入口或依赖及升级版本需重新确认。`,
      `Source: ${source}
Entries: ${entries}
Dependencies: ${dependencies}

This module and its scripts/programs run with your local permissions and can access files and networks. Specific access requirements have not been verified; this is not a sandbox. Only trust code whose source you understand. Acceptance covers installation, enabling, sample tests and subsequent execution of this version, including edits within its package. New entries, dependencies or versions require another review.`,
    ),
    accept: text('信任并继续', 'Trust and continue'),
    cancel: text('取消', 'Cancel'),
  };
}

/**
 * The package chooses its own name, which must not be able to add lines to the question or reverse the direction of its
 * text.
 */
function inOneLine(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, ' ');
}
