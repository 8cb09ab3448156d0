"""One request of the host: what to do, where to read and where to write."""

import hashlib
import json
from dataclasses import dataclass
from pathlib import Path

from .failure import CadFailure

PROTOCOL = "brelk-cad-engine"
VERSION = "1.0"
MAX_FILE_BYTES = 50 * 1024 * 1024


@dataclass(frozen=True)
class Job:
    action: str
    request: dict
    workspace: Path
    folder: Path

    def workspace_file(self, relative_path):
        """Returns a file in the workspace. Nothing outside is ever opened, not even through a link."""
        path = (self.workspace / relative_path).resolve()
        if self.workspace not in path.parents or not path.is_file():
            raise CadFailure(f"{relative_path} is no file of the workspace.", "cad.not_found")
        if path.stat().st_size > MAX_FILE_BYTES:
            raise CadFailure(f"{relative_path} is larger than 50 MiB.", "cad.too_large")
        return path

    def output(self, name):
        """Returns the path at which a result is left for the host, which moves it into the workspace."""
        folder = self.folder / "out"
        folder.mkdir(mode=0o700, exist_ok=True)
        return folder / name


def read_job(request_file):
    content = json.loads(Path(request_file).read_text("utf-8"))
    if content.get("protocol") != PROTOCOL or content.get("version") != VERSION:
        raise CadFailure(f"The CAD engine needs a request of {PROTOCOL} {VERSION}.")
    workspace = Path(content["workspaceRoot"]).resolve()
    return Job(content["action"], content["request"], workspace, Path(content["jobDir"]))


def sha256(path):
    digest = hashlib.sha256()
    with open(path, "rb") as file:
        while block := file.read(1024 * 1024):
            digest.update(block)
    return digest.hexdigest()
