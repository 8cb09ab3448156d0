"""Creates the next revision of a drawing and leaves it for the host to commit."""

import shutil

from .audit import audit, external_references
from .dimensions import misread, restore_styles
from .drawing_file import BINARY_HEAD, check_size, open_drawing, save_drawing
from .failure import MAX_LISTED, CadFailure, finding
from .inspection import measured_extents
from .job import sha256
from .outlines import Outlines
from .units import UNCERTAIN_UNITS, declare_units, declared_units, units_of


def draw(job):
    request = job.request
    try:
        revision = KINDS[request["kind"]](job, request)
        answer = {"plan": revision.plan} if revision.plan else {}
        if not request["dryRun"]:
            answer |= revision.publish(job, request)
        return result(request, True, warnings=revision.findings, **answer)
    except CadFailure as failure:
        return result(request, False, diagnostics=failure.diagnostics())


def result(request, is_done, warnings=(), diagnostics=(), **members):
    distinct = list({repr(warning): warning for warning in warnings}.values())
    return {
        "protocol": "brelk-cad",
        "version": "1.0",
        "ok": is_done,
        "dryRun": request["dryRun"],
        **members,
        "warnings": distinct[:MAX_LISTED],
        "diagnostics": list(diagnostics),
    }


class Revision:
    """A finished drawing. If `original` is set, the file itself is taken over unchanged."""

    def __init__(self, document, number, findings, plan=None, source=None, original=None):
        self.document = document
        self.number = number
        self.findings = findings
        self.plan = plan
        self.source = source
        self.original = original

    def publish(self, job, request):
        """Writes the file first, because later changes to the document are only meant for the pictures."""
        path = job.output(f"r{self.number}.dxf")
        if self.original:
            shutil.copyfile(self.original, path)
            check_size(path)
        else:
            self.findings += save_drawing(self.document, path)
        name = f"cad/{request['fileId']}/r{self.number}"
        model = self.document.modelspace()
        members = {
            "drawing": {
                "fileId": request["fileId"],
                "revision": self.number,
                "path": f"{name}.dxf",
                "sha256": sha256(path),
                "bytes": path.stat().st_size,
                "units": units_of(self.document),
                "extents": measured_extents(self.document, Outlines(self.document), self.findings),
                "layerCount": len(self.document.layers),
                "entityCount": len(model),
            }
        }
        if self.source:
            members["sourceRefs"] = [self.source]
        if request.get("exportPreview"):
            from .preview import export_preview

            size, findings = export_preview(self.document, job, f"r{self.number}", is_audited=False)
            self.findings += findings
            if size:
                members["preview"] = {"png": f"{name}.png", "pdf": f"{name}.pdf", **size}
        return members


def from_geojson(job, request):
    from .conversion import convert

    path = job.workspace_file(request["sourcePath"])
    source = {"kind": "geojson", "path": request["sourcePath"], "sha256": sha256(path)}
    document, findings = convert(path, request)
    return Revision(document, 1, findings, plan_of_new(document), source)


def edit(job, request):
    from .editing import Editor

    path = base_revision(job, request)
    document, was_damaged = open_drawing(path, f"Revision {request['baseRevision']}")
    findings = audit(document).findings() if was_damaged else []
    findings += declare_units(document, request.get("units"))
    editor = Editor(document)
    editor.apply(request["operations"])
    plan = editor.plan(len(request["operations"]))
    return Revision(document, request["baseRevision"] + 1, [*findings, *editor.findings], plan)


def import_drawing(job, request):
    path = job.workspace_file(request["sourcePath"])
    document, original, source, findings = take_over(path, request, request.get("units"))
    return Revision(document, 1, findings, plan_of_new(document), source, original)


def commit_candidate(job, request):
    """Takes a file that the agent wrote. If it is based on the current revision, the result lists what has changed."""
    from .editing import MAX_SAMPLES

    base, _ = open_drawing(base_revision(job, request), f"Revision {request['baseRevision']}")
    path = job.workspace_file(request["sourcePath"])
    is_rebuilt = request["candidateMode"] == "rebuild"
    document, original, source, findings = take_over(path, request, None, units_of(base), None if is_rebuilt else base)
    before, after = contents(base), contents(document)
    kept = before.keys() & after.keys()
    if request["candidateMode"] == "based-on-current" and before and not kept:
        message = 'The candidate has no entity of the current revision. Write it from that file or declare "rebuild".'
        raise CadFailure(message, "cad.candidate")
    modified = [] if is_rebuilt else [handle for handle in kept if before[handle] != after[handle]]
    plan = {
        "operationCount": 0,
        "matchedCount": 0 if is_rebuilt else len(kept),
        "sampleHandles": modified[:MAX_SAMPLES],
        "wouldCreate": len(after) - (0 if is_rebuilt else len(kept)),
        "wouldModify": len(modified),
        "wouldDelete": len(before) - (0 if is_rebuilt else len(kept)),
    }
    findings += misread(document, [handle for handle in after if is_rebuilt or before.get(handle) != after[handle]])
    if base.units not in (*UNCERTAIN_UNITS, document.units):
        message = f"The units change from {declared_units(base)} to {declared_units(document)}."
        findings.append(finding("cad.units", message))
    return Revision(document, request["baseRevision"] + 1, findings, plan, source, original)


KINDS = {
    "from-geojson": from_geojson,
    "edit": edit,
    "import": import_drawing,
    "commit-candidate": commit_candidate,
}


def base_revision(job, request):
    path = job.workspace_file(f"cad/{request['fileId']}/r{request['baseRevision']}.dxf")
    if sha256(path) != request["expectedSha256"]:
        raise CadFailure("The current revision is not the one that was inspected. Inspect it again.", "cad.checksum")
    return path


def take_over(path, request, wanted_units, other_units=None, earlier=None):
    """Takes somebody else's file. A valid one is copied as it is, and only a faulty one is written again. `earlier` is
    the revision that a script has changed."""
    source = {"kind": "dxf", "path": request["sourcePath"], "sha256": sha256(path)}
    document, was_damaged = open_drawing(path, request["sourcePath"], earlier)
    is_restored = earlier is not None and (restore_styles(document, earlier) or document.written_encoding is None)
    before = document.units
    findings = declare_units(document, wanted_units or (other_units if before in UNCERTAIN_UNITS else None))
    state = audit(document, earlier=earlier)
    if state.faults:
        raise CadFailure(f"{request['sourcePath']} has faults that can't be mended.", "cad.audit", state.faults)
    if not len(document.modelspace()):
        findings.append(finding("cad.empty", "The drawing's model is empty."))
    if was_damaged:
        findings.append(finding("cad.mended", "The file was damaged. The drawing holds what could be read of it."))
    problems = state.findings()
    findings += [*problems, *external_references(document)]
    is_changed = was_damaged or problems or is_restored or before != document.units
    return document, path if not is_changed and has_handles(document, path) else None, source, findings


def has_handles(document, path):
    """Only ASCII files from R2000 on are certain to have handles, which the viewer and later edits need."""
    with open(path, "rb") as file:
        return document.dxfversion != "AC1009" and file.read(len(BINARY_HEAD)) != BINARY_HEAD


def plan_of_new(document):
    count = len(document.modelspace())
    empty = {"matchedCount": 0, "sampleHandles": [], "wouldModify": 0, "wouldDelete": 0}
    return {"operationCount": 0, **empty, "wouldCreate": count}


def contents(document):
    """Describes each entity of the model in a form that shows whether it has changed."""
    from ezdxf.lldxf.tagwriter import TagCollector

    return {
        entity.dxf.handle: hash(tuple(str(tag) for tag in TagCollector.dxftags(entity)))
        for entity in document.modelspace()
    }
