"""Checks a drawing against a set of rules, and creates a preview on request."""

from .checks import check_drawing
from .drawing_file import open_drawing
from .failure import MAX_LISTED, CadFailure
from .outlines import Outlines


def verify(job):
    request = job.request
    path = job.workspace_file(request["path"])
    try:
        document, was_damaged = open_drawing(path, request["path"])
        report = check_drawing(document, Outlines(document), request["policy"], was_damaged)
    except CadFailure as failure:
        check = {"id": "structure", "status": "fail", "message": str(failure), "count": 1}
        return result(False, [check], failure.diagnostics())
    members = {}
    if request.get("exportPreview"):
        from .preview import export_preview

        size, findings = export_preview(document, job, "preview", request.get("previewOptions"))
        report.diagnostics[:0] = findings
        if size:
            name = f"cad/previews/{request['_previewKey']}"
            members["preview"] = {"png": f"{name}.png", "pdf": f"{name}.pdf", **size}
    return result(report.is_passed, report.checks, report.diagnostics, **members)


def result(is_passed, checks, diagnostics, **members):
    return {
        "protocol": "brelk-cad",
        "version": "1.0",
        "ok": is_passed,
        "checks": checks,
        **members,
        "diagnostics": diagnostics[:MAX_LISTED],
    }
